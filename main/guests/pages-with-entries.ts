import type { AtStake, EndingScope } from '../../src/shared/at-stake.ts'
import { guests, type GuestRecord } from './registry.ts'

/** The pages that may hold what the person entered. Many pages answer together, so that one that hangs costs no more than its own time. */
export async function pagesWithEntries(scope: EndingScope, groupOfTab: (tabId: string) => string | undefined): Promise<AtStake[]> {
  const isMeant = ({ contents, entry: { targetId } }: GuestRecord) => {
    if (scope.kind === 'app') return true
    return scope.id === (scope.kind === 'window' ? contents.window.id : scope.kind === 'chat' ? groupOfTab(targetId) : targetId)
  }
  const isForAgent = scope.kind === 'page' && scope.isForAgent
  const pages = guests.records().filter((record) => !record.entry.closing && isMeant(record))
  const held = pages.map(async ({ contents }): Promise<AtStake[]> => {
    const { address, title } = contents.state()
    // A page that is going has nothing left to lose.
    const isHeld = await contents.holdsEntries({ isForAgent }).catch(() => false)
    return isHeld ? [{ kind: 'entries', name: title.trim() || address, fate: 'lost' }] : []
  })
  return (await Promise.all(held)).flat()
}
