import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { browserTargetOf, type BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import type { WindowTab } from '../../tab-model/window-tab.ts'

type Targets = ReadonlySet<BrowserTargetId>
/** What a window remembers of its pages from one look at its tabs to the next. */
type GuestMemo = {
  /** Asked to close, and still there. */
  closing: Targets
  /** There, and in a tab of this window now or once. */
  held: Targets
  /** In a tab, and still to come. */
  pending: Targets
}
export const NO_GUESTS: GuestMemo = { closing: new Set(), held: new Set(), pending: new Set() }

const targetIdOf = (id: string): BrowserTargetId | undefined => StoreId.TabSchema.safeParse(id).data

/** The pages of all tabs, with those that their tabs can step back or forward to. */
export const everyPageId = (tabs: readonly WindowTab[]): ReadonlySet<string> =>
  new Set(tabs.flatMap((tab) => [tab, ...(tab.past ?? []), ...(tab.future ?? [])]).flatMap(({ id, kind }) => (kind === 'page' ? [id] : [])))

/**
 * Which pages are to close since no tab has them any more. One that no tab of this window ever had is left alone: an agent's page may
 * stand by itself. One whose tab closed before it came is closed as it comes.
 */
export function reconcileGuests({ attached, heldIds, memo }: { attached: Targets; heldIds: ReadonlySet<string>; memo: GuestMemo }): {
  close: BrowserTargetId[]
  memo: GuestMemo
} {
  const wanted = new Set(Array.from(heldIds).flatMap((id) => targetIdOf(id) ?? []))
  const held = new Set(Array.from(attached).filter((id) => wanted.has(id) || memo.held.has(id) || memo.pending.has(id)))
  const stillClosing = memo.closing.intersection(attached)
  const close = Array.from(held).filter((id) => !wanted.has(id) && !stillClosing.has(id))
  return {
    close,
    memo: { closing: new Set([...stillClosing, ...close]), held, pending: memo.pending.union(wanted).difference(attached) },
  }
}

/** The pages that tabs keep to come back to, while they stand on something else. */
export const putAwayGuests = ({
  attached,
  heldIds,
  tabs,
}: {
  attached: Targets
  heldIds: ReadonlySet<string>
  tabs: readonly WindowTab[]
}) => {
  const up = new Set(tabs.map(({ id }) => browserTargetOf(id)))
  return Array.from(attached).filter((id) => heldIds.has(id) && !up.has(id))
}
