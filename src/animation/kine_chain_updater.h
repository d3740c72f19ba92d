// Solves a kinematic chain once per update.
//
// Depending on the chain's mode, it copies the stored pose into the joints, turns them so that the chain
// reaches for its end bone, or does nothing. The joints then place the bones.
#pragma once

#include <memory>
#include <vector>

#include "entity/entity_addr.h"
#include "entity/processor.h"

class CZKineChain;

class CZKineChainUpdater : public CZProcessor {
public:
    void Reset() override;
    bool HasName() const override { return false; }
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    // Inputs are the chain, its base, each bone and the joint of each bone; the joints are also the outputs.
    int GetInputCount() const override { return 2 + 2 * GetBoneCount(); }
    int GetOutputCount() const override { return GetBoneCount(); }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override;
    int GetSlotPriority(int slot) const override;
    void OnActivated() override;
    int Update() override;

    void Setup(CZKineChain* chain);

protected:
    virtual int GetBoneCount() const = 0;
    virtual int GetChainClass() const = 0;
    virtual bool Aim(CZKineChain* chain) = 0;  // false when a bone or joint is missing

private:
    void Link();
    void Unlink();

    CZKineChain* m_chain = nullptr;
    std::vector<std::unique_ptr<CZEntityAddr>> m_linked;  // the entities that list it
};

class CZKineChainUpdater_B
    : public CZClassOf<CZKineChainUpdater, kZClassKineChainUpdater_B, kZTagKineChainUpdater_B> {
protected:
    int GetBoneCount() const override { return 1; }
    int GetChainClass() const override { return kZClassKineChain_B; }
    bool Aim(CZKineChain* chain) override;
};

class CZKineChainUpdater_BP
    : public CZClassOf<CZKineChainUpdater, kZClassKineChainUpdater_BP, kZTagKineChainUpdater_BP> {
protected:
    int GetBoneCount() const override { return 2; }
    int GetChainClass() const override { return kZClassKineChain_BP; }
    bool Aim(CZKineChain* chain) override;
};
