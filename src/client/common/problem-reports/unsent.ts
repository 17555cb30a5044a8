import { getDefaultStore } from 'jotai'
import { RESET } from 'jotai/utils'
import { z } from 'zod'
import { UNSENT_FEEDBACK_KEY, WINDOW_KEPT_FILE } from '../../../shared/kept-files.ts'
import { toast } from '../../kit/ui/toast/index.ts'
import { keptAtom } from '../base/kept-state.ts'
import { chatOfDraft, feedbackDraftAtom, isFeedbackWaiting, newFeedbackDraft, type FeedbackDraft } from './draft.ts'
import { openReportDialog } from './open.ts'
import { feedbackReport } from './requests.ts'

/** The parts of the feedback that are restored if a quit interrupted its sending. The pictures aren't. */
const UnsentFeedbackSchema = z.object({
  chatId: z.string().optional(),
  note: z.string(),
  sendActions: z.boolean(),
  sendChat: z.boolean(),
  surface: z.string(),
  tag: z.string().optional(),
  writeups: z.array(z.object({ title: z.string(), text: z.string() })),
})
/** By draft, since several may be being sent at once. */
const RecordsSchema = z.record(z.string(), UnsentFeedbackSchema)
type Records = z.infer<typeof RecordsSchema>

const store = getDefaultStore()
const recordsAtom = keptAtom<Records>(WINDOW_KEPT_FILE, UNSENT_FEEDBACK_KEY, {}, readRecords)

function readRecords(value: unknown): Records {
  // Earlier builds only stored one.
  const single = UnsentFeedbackSchema.safeParse(value)
  return single.success ? { earlier: single.data } : (RecordsSchema.safeParse(value).data ?? {})
}

export function keepUnsentFeedback(draft: FeedbackDraft): void {
  const { id, note, request, sendActions, sendChat, tag, writeups } = draft
  const record = { chatId: chatOfDraft(draft), note, sendActions, sendChat, surface: request.surface, tag, writeups: [...writeups] }
  store.set(recordsAtom, (records) => ({ ...records, [id]: record }))
}

export function forgetUnsentFeedback({ id }: Pick<FeedbackDraft, 'id'>): void {
  const { [id]: gone, ...others } = store.get(recordsAtom)
  if (gone) store.set(recordsAtom, Object.keys(others).length ? others : RESET)
}

let hasStarted = false

/**
 * Restores feedback whose sending was interrupted by a quit, when the window starts. If there were several, the others follow at later
 * starts.
 */
export function restoreUnsentFeedback(): void {
  // Feedback that is stored later in this run is still being sent.
  if (hasStarted) return
  hasStarted = true
  const [unsent] = Object.entries(store.get(recordsAtom))
  if (!unsent) return
  const [id, { chatId, note, sendActions, sendChat, surface, tag, writeups }] = unsent
  forgetUnsentFeedback({ id })
  if (isFeedbackWaiting(store.get(feedbackDraftAtom))) return
  const request = feedbackReport({ chatId, surface, tag })
  const draft: FeedbackDraft = { ...newFeedbackDraft(request), isUnsent: true, note, sendActions, sendChat, writeups }
  store.set(feedbackDraftAtom, draft)
  keepUnsentFeedback(draft)
  toast('Your feedback didn’t finish sending.', {
    description: 'It’s waiting at the bottom of the window.',
    action: { label: 'Open', onClick: () => openReportDialog(request) },
  })
}
