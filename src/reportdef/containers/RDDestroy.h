#pragma once

// Like owner.reset(), but the pointer stays set until the destructor has finished. The parts of a field manager or a
// definition reach it through its owner while they are destroyed.
template <typename T>
void destroyInPlace(std::unique_ptr<T>& owner)
{
    if (owner)
        owner.get_deleter()(owner.get());
    (void)owner.release();
}
