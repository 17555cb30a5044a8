import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import { z } from 'zod'
import { copyScript, type PageCopied } from '../../../page-editor/guest/copy.ts'
import { isAgentsPage } from '../../guests/last-user.ts'
import { guests } from '../../guests/registry.ts'

/** The browser, too, lets a page answer a press for this long. */
const PRESS_COUNTS_MS = 5000

const CopySchema = z.object({ id: z.number(), content: z.record(z.string(), z.string()), tookMs: z.number().nonnegative() })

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
    if (!isPressedByPerson(guest, Date.now() - copy.tookMs)) return answer(false)
    guest.window.run(`(${putOnClipboard.toString()})(${JSON.stringify(copy.content)})`).then(
      () => answer(true),
      () => answer(false), // The browser doesn't take content of that type.
    )
  })
}

function isPressedByPerson({ targetId }: Guest, began: number): boolean {
  const { entry, usedAt = 0 } = guests.get(targetId) ?? {}
  return Boolean(entry?.shown) && began - usedAt < PRESS_COUNTS_MS && !isAgentsPage(entry!.targetId)
}

/** Runs in the window. Injected as text, so it can't use anything outside itself. */
async function putOnClipboard(content: Record<string, string>): Promise<void> {
  const blobs = Object.entries(content).map(([type, data]) => [type, new Blob([Uint8Array.fromBase64(data)], { type })])
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs) as Record<string, Blob>)])
}
