/*
 * Finds installed fonts with Fontconfig and opens them with FreeType. Open remembers each search
 * and OpenFile each opened file, both until the process ends. Objects for the same font share one
 * FT_Face, including its glyph slot, and own only an FT_Size, so methods that depend on the size
 * activate it first. A loaded outline lasts until any object of that font loads another. The
 * tables and faces are shared without a lock, so calls must not overlap on different threads.
 */
#include "platform/font_face.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <fontconfig/fontconfig.h>
#include <map>
#include <string>
#include <tuple>

#include "platform/text.h"

// Families with the same metrics as the ones that scenes name.
static const char* FindSubstitute(const std::string& family) {
    static const struct {
        const char *family, *substitute;
    } kSubstitutes[] = {
        {"Microsoft Sans Serif", "Liberation Sans"},
        {"Arial", "Liberation Sans"},
        {"Tahoma", "Liberation Sans"},
        {"Times New Roman", "Liberation Serif"},
        {"Courier New", "Liberation Mono"},
    };
    for (const auto& entry : kSubstitutes) {
        if (IsSameName(entry.family, family)) return entry.substitute;
    }
    return nullptr;
}

// Whether the font that was found is of that family; it may have several names.
static bool IsOfFamily(FcPattern* font, const char* family) {
    // The name points into the pattern and must not be freed.
    FcChar8* name = nullptr;
    for (int i = 0; FcPatternGetString(font, FC_FAMILY, i, &name) == FcResultMatch; i++) {
        if (IsSameName(reinterpret_cast<const char*>(name), family)) return true;
    }
    return false;
}

namespace {

// The index selects a face within a file that holds several. The comparison makes this usable as a
// map key.
struct CZFoundFont {
    std::string file;  // empty when not found
    int index = 0;
    auto operator<=>(const CZFoundFont&) const = default;
};

CZFoundFont FindFont(const std::string& family, bool bold, bool italic, CZFontFace::EZMissing missing) {
    // Look for the family, then for its substitute and, if any font will do, for the most common one: for
    // unknown names, the system's own choice can be anything.
    const char* substitute = FindSubstitute(family);
    [[maybe_unused]] static const int closesAtExit = std::atexit(FcFini);
    FcPattern* wanted = FcPatternCreate();
    auto add = [wanted](const char* name) {
        FcPatternAddString(wanted, FC_FAMILY, reinterpret_cast<const FcChar8*>(name));
    };
    // The order of adding is the order of preference.
    add(family.c_str());
    if (substitute) add(substitute);
    if (missing == CZFontFace::kZReplace) add("Arial");
    FcPatternAddInteger(wanted, FC_WEIGHT, bold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR);
    FcPatternAddInteger(wanted, FC_SLANT, italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
    FcPatternAddBool(wanted, FC_SCALABLE, FcTrue);
    FcPatternAddBool(wanted, FC_VARIABLE, FcFalse);
    // Fontconfig requires both substitutions before FcFontMatch.
    FcConfigSubstitute(nullptr, wanted, FcMatchPattern);
    FcDefaultSubstitute(wanted);
    FcResult result;
    FcPattern* font = FcFontMatch(nullptr, wanted, &result);
    FcPatternDestroy(wanted);
    if (!font) return {};

    CZFoundFont found;
    FcChar8* file = nullptr;
    // FcFontMatch returns the closest font even if no family fits. With kZFail, Liberation Sans is
    // therefore accepted for "Arial", but not for a name without a substitute.
    const bool isWanted = missing == CZFontFace::kZReplace || IsOfFamily(font, family.c_str()) ||
                          (substitute && IsOfFamily(font, substitute));
    if (isWanted && FcPatternGetString(font, FC_FILE, 0, &file) == FcResultMatch) {
        FcPatternGetInteger(font, FC_INDEX, 0, &found.index);
        // Copies the path, which belongs to the pattern destroyed below.
        found.file = reinterpret_cast<const char*>(file);
    }
    FcPatternDestroy(font);
    return found;
}

// Returns null when the file can't be read. Files stay open, since opening one takes longer than drawing a
// text.
FT_Face OpenFile(const CZFoundFont& font) {
    // If FreeType can't start, the library stays null and every call returns null.
    static FT_Library library = [] {
        FT_Library created = nullptr;
        FT_Init_FreeType(&created);
        return created;
    }();
    static std::map<CZFoundFont, FT_Face> faces;
    // Adds a null entry for a new font. A failed opening leaves it null, so the next call tries
    // again.
    FT_Face& face = faces[font];
    if (!face && library && FT_New_Face(library, font.file.c_str(), font.index, &face) != 0) face = nullptr;
    return face;
}

}  // namespace

std::unique_ptr<CZFontFace> CZFontFace::Open(std::u16string_view family, bool bold, bool italic,
                                             EZMissing missing) {
    // Texts that change in every frame open their font each time: search for it only once.
    static std::map<std::tuple<std::string, bool, bool, EZMissing>, CZFoundFont> fonts;
    const std::string name = ToUtf8(family);
    // The key includes the missing mode, because the same name may be found in one mode and not in
    // the other. Failed searches are remembered too, as an empty file name, so a font installed
    // later isn't noticed by this process.
    auto [entry, isNew] = fonts.try_emplace({name, bold, italic, missing});
    if (isNew) entry->second = FindFont(name, bold, italic, missing);

    const CZFoundFont& font = entry->second;
    FT_Face opened = font.file.empty() ? nullptr : OpenFile(font);
    FT_Size size = nullptr;
    // The size is created last, so that no earlier failure has to free it.
    if (!opened || !FT_IS_SCALABLE(opened) || FT_New_Size(opened, &size) != 0) return nullptr;
    // The constructor is private, which rules out make_unique.
    std::unique_ptr<CZFontFace> face(new CZFontFace(opened, size));
    // Styles are only imitated when the face that was found lacks them: a real bold face isn't
    // emboldened again.
    face->m_makeBold = bold && !(opened->style_flags & FT_STYLE_FLAG_BOLD);
    face->m_makeItalic = italic && !(opened->style_flags & FT_STYLE_FLAG_ITALIC);
    return face;
}

// The face stays open for other objects and later calls.
CZFontFace::~CZFontFace() {
    FT_Done_Size(m_size);
}

bool CZFontFace::SetSize(double pixels) {
    constexpr double kMaxSize = 0x4000;
    // Written so that NaN fails as well.
    if (!(pixels > 0 && pixels <= kMaxSize)) return false;
    // FT_Set_Char_Size changes the active size, which may belong to another object with the same
    // face.
    FT_Activate_Size(m_size);
    // At 72 dpi a point is a pixel, and the height counts in 1/64: 16.3 pixels become 1043. A
    // height of 0.005 would round to 0 and is raised to 1.
    return FT_Set_Char_Size(m_face, 0, FT_F26Dot6(std::max(1.0, std::round(pixels * 64))), 72, 72) == 0;
}

bool CZFontFace::LoadOutline(char16_t character, int loadFlags) const {
    FT_Activate_Size(m_size);
    // Without FT_LOAD_NO_BITMAP, a font with embedded bitmaps could return one of those instead of
    // an outline.
    if (FT_Load_Char(m_face, character, loadFlags | FT_LOAD_NO_BITMAP) != 0) return false;
    FT_Outline& outline = m_face->glyph->outline;
    if (m_face->glyph->format != FT_GLYPH_FORMAT_OUTLINE) return false;

    m_extraAdvance = 0;
    if (m_makeBold) {
        // One 24th of the em height, in 1/64 pixel: an em of 24 pixels is 1536, which gives 64, or
        // one pixel. Emboldening the outline doesn't change the glyph's advance, so GetAdvance
        // adds this.
        m_extraAdvance = FT_MulFix(m_face->units_per_EM, m_face->size->metrics.y_scale) / 24;
        FT_Outline_Embolden(&outline, m_extraAdvance);
    }
    if (m_makeItalic) {
        // Moves each point right by 0x3800/0x10000, or 0.21875, of its height: at 640, ten pixels
        // above the baseline, by 140. Points on the baseline stay, and so does the advance.
        const FT_Matrix slanted = {0x10000, 0x3800, 0, 0x10000};
        FT_Outline_Transform(&outline, &slanted);
    }
    return true;
}

// Only valid after LoadOutline has succeeded, and before another object with the same face loads a
// glyph.
FT_Pos CZFontFace::GetAdvance() const {
    return m_face->glyph->advance.x + m_extraAdvance;
}
