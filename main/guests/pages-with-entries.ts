import type { AtStake, EndingScope } from '../../src/shared/at-stake-words.ts'
import { guests, type GuestRecord } from './registry.ts'

/**
 * The pages that hold what the person entered. They are only asked about those that would lose it. Many pages answer together, so that one
 * that hangs costs no more than its own time.
 */
export async function pagesWithEntries(scope: EndingScope, groupOfTab: (tabId: string) => string | undefined): Promise<AtStake[]> {
  const isMeant = ({ contents, entry: { targetId } }: GuestRecord) => {
    if (scope.kind === 'app') return true
    return scope.id === (scope.kind === 'window' ? contents.window.id : scope.kind === 'chat' ? groupOfTab(targetId) : targetId)
  }
  const pages = guests.records().filter((record) => !record.entry.closing && isMeant(record))
  const held = pages.map(async ({ contents }): Promise<AtStake[]> => {
    const { address, title } = contents.state()
    try {
      const isLost = await contents.losesEntries()
      return isLost || (await contents.holdsEntries())
        ? [{ kind: 'entries', name: title.trim() || address, fate: isLost ? 'lost' : 'kept' }]
        : []
    } catch {
      return [] // A page that is going has nothing left to lose.
    }
  })
  return (await Promise.all(held)).flat()
}
