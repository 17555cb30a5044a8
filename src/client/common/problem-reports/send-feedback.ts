import { getDefaultStore } from 'jotai'
import { osConventions } from '../../../shared/os-conventions.ts'
import type { DescribedFeedback, FeedbackItem } from '../../../shared/problem-reports/reports.ts'
import { toast } from '../../kit/ui/toast/index.ts'
import { rpcClient } from '../base/rpc/client.ts'
import { changeFeedback, chatOfDraft, feedbackDraftAtom, feedbackTitle, isFeedbackWaiting, type FeedbackDraft } from './draft.ts'
import { reportDialogAtom } from './open.ts'
import { itemsThatGo, partsOf, type FeedbackPart, type PartSwitch } from './parts.ts'
import { forgetUnsentFeedback, keepUnsentFeedback } from './unsent.ts'

/** How long sending waits for the description if the person didn't. */
const DESCRIBED_WITHIN_MS = 10_000

const store = getDefaultStore()

/** What the dialog knows about the parts: `undefined` while they are being described, `null` if that failed. */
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

/**
 * Returns the parts as the person saw them. If they haven't been described yet, waits for that, so that nothing that the person chose is
 * missing.
 */
async function itemsToSend(draft: FeedbackDraft, described: Described): Promise<FeedbackItem[]> {
  const known =
    described === undefined
      ? await rpcClient.problems.describeFeedback.call({ chatId: chatOfDraft(draft) }, { signal: AbortSignal.timeout(DESCRIBED_WITHIN_MS) })
      : described
  return itemsThatGo(partsOfDraft(draft, known))
}

/** Converts feedback to the main process's format. */
export async function feedbackReportOf(draft: FeedbackDraft, described: Described) {
  const captures = captureDetailsOf(draft)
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

/** Returns the additional data of those pictures that are captures. */
export const captureDetailsOf = ({ images }: Pick<FeedbackDraft, 'images'>) =>
  images.flatMap(({ capture, name }) => (capture?.meta ? [{ image: name, meta: capture.meta }] : []))

/** Whether the dialog shows the window's draft, which may still be empty. */
const isBeingWritten = () => store.get(reportDialogAtom)?.kind === 'feedback'

/** Sends a draft in the background. If that fails, the person gets the draft back. */
export function sendFeedback(draft: FeedbackDraft, described: Described): void {
  // The draft as it is in the window. If it is another object later, the person has changed it since.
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
        await rpcClient.problems.sendFeedback.call(await feedbackReportOf(draft, described))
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

/** Discards a draft. If it had any content, the person can undo this. */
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
