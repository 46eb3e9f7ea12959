#pragma once

// Removes the last of the elements that are equal to the value. Thousands of objects that are destroyed in reverse
// order leave a list quickly in this way.
template <typename List, typename Value, typename Projection = std::identity>
void KTEraseLast(List& list, const Value& value, Projection projection = {})
{
    auto isEqual = [&](const auto& element) { return std::invoke(projection, element) == value; };
    if (const auto found = std::find_if(list.rbegin(), list.rend(), isEqual); found != list.rend())
        list.erase(std::next(found).base());
}
