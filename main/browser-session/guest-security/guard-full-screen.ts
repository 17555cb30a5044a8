import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import { pressBehind } from '../../guests/press-behind.ts'
import { presses } from '../../guests/presses.ts'
import { guests } from '../../guests/registry.ts'

/** Lets only the person fill the screen with a page, since that takes away whatever they are writing. An agent's click doesn't count. */
export function guardFullScreen(session: Pick<Partition, 'onPermission'>): void {
  session.onPermission(async ({ guest, kinds }) => {
    if (!kinds.includes('fullscreen')) return undefined
    const entry = guests.get(guest.targetId)?.entry
    const press = entry && (await pressBehind(entry.targetId))
    return press?.by === 'person' && entry?.shown === true && !presses.hasWrittenSince(press.at)
  })
}
