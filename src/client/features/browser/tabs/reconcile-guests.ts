import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { browserTargetOf, type BrowserTargetId } from '../../../../shared/browser/targets.ts'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'

type Targets = ReadonlySet<BrowserTargetId>
/** What a window remembers about its pages between two changes of its tabs. */
type GuestMemo = {
  /** Pages that were asked to close and still exist. */
  closing: Targets
  /** Existing pages that are or once were in a tab of this window. */
  held: Targets
  /** Pages that are in a tab but don't exist yet. */
  pending: Targets
}
export const NO_GUESTS: GuestMemo = { closing: new Set(), held: new Set(), pending: new Set() }

const targetIdOf = (id: string): BrowserTargetId | undefined => StoreId.TabSchema.safeParse(id).data

/** The pages of all tabs, including those in the tabs' history. */
export const everyPageId = (tabs: readonly WindowTab[]): ReadonlySet<string> =>
  new Set(tabs.flatMap((tab) => [tab, ...(tab.past ?? []), ...(tab.future ?? [])]).flatMap(({ id, kind }) => (kind === 'page' ? [id] : [])))

/**
 * Finds the pages to close because no tab has them any more. A page that never was in a tab of this window stays, because an agent's page
 * may have no tab. A page whose tab closed before the page existed is closed as soon as it does.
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

/** The pages that tabs only keep in their history while they show something else. */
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
