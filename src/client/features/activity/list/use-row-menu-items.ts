/*
 * Builds the menu of a row from where its entry leads, what else is from the same place, and
 * whether it can be removed. The hooks run once per render of the caller, and the returned
 * function then works for any row without calling hooks itself. Removal covers the entries merged
 * into the row too, and its outcome is told in a toast.
 */
import { toast } from '../../../kit/ui/toast/index.ts'
import type { ActivitySearch } from '../activity-page.tsx'
import { counted } from '../../../kit/tools/counted.ts'
import { useRemoveEntry } from '../timeline/logs.ts'
import type { RowMenuItem } from './menus.tsx'
import { moreFromOf, placeOfEntry } from '../row-places.ts'
import { useWaysTo } from '../use-ways-to.ts'
import type { ListedEntry } from '../timeline/timeline.ts'

/** Returns a function that gives the menu items of a row. */
export function useRowMenuItems(onSearch: (change: ActivitySearch) => void): (entry: ListedEntry) => RowMenuItem[] {
  const waysTo = useWaysTo()
  const remove = useRemoveEntry()
  // Removes one entry after the other and adds up how many requests each call reports as kept. If
  // a call fails, the loop ends there and the entries after it are not tried.
  const removeAll = async (entry: ListedEntry) => {
    let kept = 0
    for (const each of [entry, ...(entry.repeats ?? [])]) kept += await remove(each)
    return kept
  }
  return (entry) => {
    const { primary, separate } = waysTo(placeOfEntry(entry))
    const more = moreFromOf(entry)
    // An answer on a permission card decides what the chat may do from then on. It is taken back in Settings, not here.
    const canRemove = entry.kind === 'turn' || entry.action.kind !== 'permission'
    // Both ways can be the same object, which would give two items with one label, so the second
    // is then left out.
    const ways = [...(primary ? [primary] : []), ...(separate && separate !== primary ? [separate] : [])]
    const items: RowMenuItem[] = [
      ...ways.map(({ label, run }) => ({ label, run })),
      ...(more ? [{ label: `More from ${more.label}`, run: () => onSearch({ item: undefined, q: more.q, show: undefined }) }] : []),
    ]
    if (!canRemove) return items
    // The separator is added only if something stands above it.
    return [
      ...items,
      ...(items.length ? ['separator' as const] : []),
      {
        label: 'Remove from Activity',
        destructive: true,
        run: () =>
          void removeAll(entry).then(
            (kept) => {
              if (kept) toast(`${counted(kept, 'request')} stayed: another computer made ${kept === 1 ? 'it' : 'them'}.`)
            },
            (cause: unknown) => toast.error('Couldn’t remove this', { cause }),
          ),
      },
    ]
  }
}
