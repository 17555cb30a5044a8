import { setTimeout as wait } from 'node:timers/promises'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { siteOf } from '../../files/sites/site-hosts.ts'
import { presses } from '../../guests/presses.ts'
import type { GuestRecord } from '../../guests/registry.ts'
import type { AskToOpenServices } from '../links/external-app-links.ts'

/** A press may be reported just after the download that it starts. */
const PRESS_TOLD_WITHIN_MS = 250
const [CANCEL, ALLOW] = ['Don’t Allow', 'Allow']

/**
 * Decides whether a page may put a file into the person's folder. One press covers one file. Before a site gets more, or any without a
 * press, the person is asked, once for each site while the app runs.
 */
export function createAskForDownloads({ ask }: Pick<AskToOpenServices, 'ask'>) {
  const answers = new Map<string, Promise<boolean>>()

  function isOfPress({ entry }: GuestRecord): Promise<boolean> {
    const latest = Date.now() + PRESS_TOLD_WITHIN_MS
    // Of downloads that begin together, the first one has the press, and they go on in their order.
    return inTurn(`press ${entry.targetId}`, async () => {
      for (; ; await wait(10)) {
        if (presses.countAnswer(entry.targetId, 'download') === 1) return true
        if (Date.now() >= latest) return false
      }
    })
  }

  /** `pageAddress` is the page's, or the file's if its tab shows nothing yet. */
  async function mayDownload(record: GuestRecord, pageAddress: string): Promise<boolean> {
    if (await isOfPress(record)) return true
    const host = URL.parse(pageAddress)?.hostname
    const site = host ? siteOf(host) : pageAddress
    const known = answers.get(site)
    if (known) return known
    // Nobody could tell what a page that they don't see is asking for. It may ask again once it is shown.
    if (!record.entry.shown) return false
    const question = {
      message: `Let ${host ? site : 'this page'} download more files?`,
      detail: 'It wants to save several files in your Downloads folder.',
      buttons: [CANCEL, ALLOW] as [string, string],
    }
    const unanswered: Awaited<ReturnType<typeof ask>> = {}
    const answer = ask(record.contents, question)
      .catch(() => unanswered)
      .then(({ button }) => {
        // The window has closed. The site may ask again.
        if (button === undefined) answers.delete(site)
        return button === ALLOW
      })
    answers.set(site, answer)
    return answer
  }

  return { forgetAnswers: () => answers.clear(), mayDownload }
}
