import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import { z } from 'zod'
import { copyScript, type PageCopied } from '../../../page-editor/guest/copy.ts'
import { isAgentsPage } from '../../guests/last-user.ts'
import { guests } from '../../guests/registry.ts'

/** Long enough for a page to make a large picture. Only the main process knows when the press was. */
const PRESS_COUNTS_MS = 8000

const CopySchema = z.object({ id: z.number(), content: z.record(z.string(), z.string()) })

/**
 * Lets pages write to the clipboard right after the person's own press. The browser could only allow that to a whole site, with its pages in
 * agents' hands, so the window writes for the page.
 */
export function letPagesCopy(session: Pick<Partition, 'guestScript'>): void {
  const script = session.guestScript({ source: copyScript(), world: 'page' })
  script.onMessage(({ frame, guest, value }) => {
    const { data: copy } = CopySchema.safeParse(value)
    if (!copy) return
    const answer = (isCopied: boolean) => script.send(guest, { id: copy.id, isCopied } satisfies PageCopied, frame)
    if (!isPressedByPerson(guest)) return answer(false)
    guest.window.run(`(${putOnClipboard.toString()})(${JSON.stringify(copy.content)})`).then(
      () => answer(true),
      () => answer(false), // The browser doesn't take content of that type.
    )
  })
}

/** Once the person has gone on to something else, what they copy there must stay on the clipboard, and is none of the page’s business. */
export function isPressedByPerson(guest: Guest): boolean {
  const { entry, usedAt = 0 } = guests.get(guest.targetId) ?? {}
  if (!entry?.shown || !guest.state().hasFocus || isAgentsPage(entry.targetId)) return false
  return Date.now() - usedAt < PRESS_COUNTS_MS
}

/** Runs in the window. Injected as text, so it can't use anything outside itself. */
async function putOnClipboard(content: Record<string, string>): Promise<void> {
  const blobs = Object.entries(content).map(([type, data]) => [type, new Blob([Uint8Array.fromBase64(data)], { type })])
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs) as Record<string, Blob>)])
}
