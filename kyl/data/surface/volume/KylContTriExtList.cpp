#include "kyl/data/surface/volume/KylContTriExtList.h"

#include <utility>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/platform/File.h"

namespace kyl::Data::Surface {

KylContTriExtList::KylContTriExtList(KylContTriExtList&& other) noexcept
    : Count(std::exchange(other.Count, 0)),
      First(std::exchange(other.First, nullptr)),
      Last(std::exchange(other.Last, nullptr)) {}

KylContTriExtList::~KylContTriExtList() {
    for (; Count > 0; --Count) delete std::exchange(First, First->Next);
}

void KylContTriExtList::InsertLast(MeshVertex* v, Triangle* t) {
    Cell* const cell = NewContCell();
    cell->BorderVertex = v;
    cell->BorderTriangle = t;
    if (!First) First = Last = cell;
    cell->Prev = Last;
    cell->Next = First;
    First->Prev = Last->Next = cell;
    Last = cell;
    ++Count;
}

void KylContTriExtList::InsertFirst(MeshVertex* v, Triangle* t) {
    InsertLast(v, t);
    First = Last;
    Last = First->Prev;
}

void KylContTriExtList::RemoveCell(Cell* cell) {
    cell->Prev->Next = cell->Next;
    cell->Next->Prev = cell->Prev;
    cell->Prev->EdgeVector = {};
    if (cell == First) First = cell->Next;
    if (cell == Last) Last = cell->Prev;
    if (--Count == 0) First = Last = nullptr;
    DelContCell(cell);
}

void KylContTriExtList::Delete() {
    while (Count > 0) RemoveCell(First);
}

void KylContTriExtList::Reverse() {
    if (IsEmpty()) return;
    MeshVertex* const firstVertex = First->BorderVertex;
    Cell* cell = First;
    for (std::uint32_t i = 0; i < Count; ++i) {
        Cell* const next = cell->Next;
        cell->BorderVertex = i + 1 < Count ? next->BorderVertex : firstVertex;
        cell->EdgeVector = -cell->EdgeVector;
        std::swap(cell->Prev, cell->Next);
        cell = next;
    }
    Last = First->Prev;
}

void KylContTriExtList::Reset(Cell* first, std::uint32_t count) {
    First = first;
    Last = first->Prev;
    Count = count;
}

void KylContTriExtList::SwapCountours(Cell* a, Cell* b) {
    std::swap(a->Prev, b->Prev);
    a->Prev->Next = a;
    b->Prev->Next = b;
}

void KylContTriExtList::Dump(const IO::FilePath& path) const {
    IO::FileContainer file(path, IO::EFileOpenMode::TextWrite);
    file.PutString("D\n");
    const Cell* cell = First;
    for (std::uint32_t i = 0; i < Count; ++i, cell = cell->Next) {
        const auto& p = cell->BorderVertex->Position;
        file.Print("%f %f %f\n", p.x, p.y, p.z);
    }
    file.PutString("F\n");
    file.Close();
}

}  // namespace kyl::Data::Surface
