import { getDefaultStore } from 'jotai'
import { osConventions } from '../../../shared/os-conventions.ts'
import type { DescribedFeedback, FeedbackItem } from '../../../shared/problem-reports/reports.ts'
import { toast } from '../../components/ui/toast/index.ts'
import { rpcClient } from '../../rpc/client.ts'
import { changeFeedback, chatOfDraft, feedbackDraftAtom, feedbackTitle, isFeedbackWaiting, type FeedbackDraft } from './draft.ts'
import { reportDialogAtom } from './open.ts'
import { itemsThatGo, partsOf, type FeedbackPart, type PartSwitch } from './parts.ts'
import { forgetUnsentFeedback, keepUnsentFeedback } from './unsent.ts'

/** How long a send waits for a description that the person did not wait for. */
const DESCRIBED_WITHIN_MS = 10_000

const store = getDefaultStore()

/** What the dialog knows of the parts: `undefined` while they are being described, `null` where that failed. */
export type Described = DescribedFeedback | null | undefined

export function partsOfDraft(draft: FeedbackDraft, described: Described): FeedbackPart[] {
  const partSwitch = (name: 'sendActions' | 'sendChat'): PartSwitch => ({
    on: draft[name],
    set: (on) => changeFeedback(draft.id, () => ({ [name]: on })),
  })
  return partsOf({
    described: described ?? undefined,
    sendActions: partSwitch('sendActions'),
    sendChat: partSwitch('sendChat'),
    writeups: draft.writeups,
    yourComputer: osConventions().thisComputer.replace('this', 'your'),
  })
}

/** The parts that were seen, as they were seen. What nobody has seen yet is described first: less than was chosen is never sent. */
async function itemsToSend(draft: FeedbackDraft, described: Described): Promise<FeedbackItem[]> {
  const known =
    described === undefined
      ? await rpcClient.problems.describeFeedback.call({ chatId: chatOfDraft(draft) }, { signal: AbortSignal.timeout(DESCRIBED_WITHIN_MS) })
      : described
  return itemsThatGo(partsOfDraft(draft, known))
}

/** Feedback as the main process takes it. */
export async function feedbackOf(draft: FeedbackDraft, described: Described) {
  const captures = capturesOf(draft)
  const note = draft.note.trim()
  return {
    ...(note && { note }),
    title: feedbackTitle(draft),
    surface: draft.request.surface,
    tag: draft.tag,
    images: draft.images.map(({ file, name }) => ({ data: file, name })),
    ...(captures.length && { captures }),
    items: await itemsToSend(draft, described),
  }
}

/** What goes of the captures among the pictures besides the pictures themselves. */
export const capturesOf = ({ images }: Pick<FeedbackDraft, 'images'>) =>
  images.flatMap(({ capture, name }) => (capture?.meta ? [{ image: name, meta: capture.meta }] : []))

/** The dialog shows the window's draft, which may hold nothing yet. */
const isBeingWritten = () => store.get(reportDialogAtom)?.kind === 'feedback'

/** Sends a draft while the person goes on. One that doesn't arrive comes back to them. */
export function sendFeedback(draft: FeedbackDraft, described: Described): void {
  // As it is in the window, so that whatever the person changes later is told from what was sent.
  let shown = draft
  const putInWindow = (finished: boolean) => {
    shown = { ...draft, finished, isUnsent: true }
    store.set(feedbackDraftAtom, shown)
  }
  toast.work({
    running: 'Sending your feedback…',
    done: 'Thanks! Feedback submitted.',
    failed: 'Error sending your feedback',
    async run() {
      if (store.get(feedbackDraftAtom) === shown) {
        putInWindow(true)
        if (store.get(reportDialogAtom) === draft.request) store.set(reportDialogAtom, null)
      }
      keepUnsentFeedback(draft)
      try {
        await rpcClient.problems.sendFeedback.call(await feedbackOf(draft, described))
      } catch (cause) {
        if (!isFeedbackWaiting(store.get(feedbackDraftAtom)) && !isBeingWritten()) putInWindow(false)
        throw cause
      }
    },
    onDone() {
      forgetUnsentFeedback(draft)
      for (const tell of draft.onSent) tell()
    },
  })
}

/** Throws a draft away; one that held something can be brought back. */
export function discardFeedback(draft: FeedbackDraft): void {
  changeFeedback(draft.id, () => ({ finished: true }))
  forgetUnsentFeedback(draft)
  if (!isFeedbackWaiting(draft)) return
  const undo = () => {
    const begunSince = store.get(feedbackDraftAtom)
    if (isFeedbackWaiting(begunSince)) discardFeedback(begunSince)
    store.set(feedbackDraftAtom, draft)
    if (isBeingWritten()) store.set(reportDialogAtom, draft.request)
  }
  toast('Feedback discarded', { action: { label: 'Undo', onClick: undo } })
}
