import { getDefaultStore } from 'jotai'
import { RESET } from 'jotai/utils'
import { z } from 'zod'
import { CaptureMetaSchema } from '../../../shared/captures.ts'
import { UNSENT_FEEDBACK_KEY, WINDOW_KEPT_FILE } from '../../../shared/kept-files.ts'
import { toast } from '../../kit/ui/toast/index.ts'
import { keptAtom, keptMembersAtom } from '../base/kept-state.ts'
import { feedbackDraftAtom, isFeedbackWaiting, newFeedbackDraft, type FeedbackDraft } from './draft.ts'
import { forgetPictures, keepPictures, readPictures, type KeptPicture } from './kept-pictures.ts'
import { openReportDialog, reportDialogAtom } from './open.ts'
import { feedbackReport } from './requests.ts'

const KeptPictureSchema: z.ZodType<KeptPicture> = z.object({
  id: z.string(),
  name: z.string(),
  type: z.string(),
  capture: z.object({ name: z.string(), stamp: z.number(), meta: CaptureMetaSchema.optional() }).optional(),
})
const UnsentFeedbackSchema = z.object({
  chatId: z.string().optional(),
  captureChat: z.string().optional(),
  images: z.array(KeptPictureSchema).default([]),
  /** The person hasn't tried to send it yet. */
  isBeingWritten: z.literal(true).optional(),
  note: z.string(),
  sendActions: z.boolean(),
  sendChat: z.boolean(),
  surface: z.string(),
  tag: z.string().optional(),
  writeups: z.array(z.object({ title: z.string(), text: z.string() })),
})
/** Feedback as it is kept from the first letter until it is sent or discarded. */
type UnsentFeedback = z.infer<typeof UnsentFeedbackSchema>
type Records = Readonly<Record<string, UnsentFeedback>>

const store = getDefaultStore()
/** By draft. All windows share them, so that feedback outlives its window. */
const recordsAtom = keptMembersAtom<Records>({
  key: UNSENT_FEEDBACK_KEY,
  fileOf: () => 'layout',
  join: (members) =>
    Object.fromEntries(
      Array.from(members).flatMap(([id, kept]) => {
        const { data } = UnsentFeedbackSchema.safeParse(kept)
        return data ? [[id, data]] : []
      }),
    ),
  split: (records) => new Map(Object.entries(records)),
})

/** The window's own draft with this id, which is newer than the one that is being sent. */
const isInWindow = (id: string) => {
  const draft = store.get(feedbackDraftAtom)
  return draft?.id === id && isFeedbackWaiting(draft)
}

/** Keeps feedback while it is being sent. */
export function keepUnsentFeedback(draft: FeedbackDraft): void {
  if (!isInWindow(draft.id)) keep({ ...draft, isUnsent: true })
}

export function forgetUnsentFeedback({ id }: Pick<FeedbackDraft, 'id'>): void {
  if (isInWindow(id) || !store.get(recordsAtom)[id]) return
  store.set(recordsAtom, ({ [id]: _gone, ...others }) => others)
  // If that fails, they only take up space.
  if (picturesKept.delete(id)) forgetPictures(id).catch(() => {})
}

/** The pictures of each draft that are stored or being stored. Undefined if that failed. */
const picturesKept = new Map<string, FeedbackDraft['images'] | undefined>()

function keep({ captureChat, chatId, id, images, isUnsent, note, request, sendActions, sendChat, tag, writeups }: FeedbackDraft) {
  void claim(id)
  const record: UnsentFeedback = {
    chatId,
    captureChat,
    images: images.map(({ capture, file, id: imageId, name }) => ({ id: imageId, name, type: file.type, capture })),
    ...(!isUnsent && { isBeingWritten: true }),
    note,
    sendActions,
    sendChat,
    surface: request.surface,
    tag,
    writeups: [...writeups],
  }
  store.set(recordsAtom, (records) => ({ ...records, [id]: record }))
  if (images === picturesKept.get(id) || !(images.length || picturesKept.has(id))) return
  picturesKept.set(id, images)
  // If the disk is full, the next change tries again.
  keepPictures(id, images).catch(() => picturesKept.set(id, undefined))
}

const claims = new Map<string, Promise<boolean>>()
/** Whether this window has the draft. It keeps it until it closes, so that no other window restores it. */
function claim(id: string): Promise<boolean> {
  const claimed = claims.get(id) ?? lockFor(id)
  claims.set(id, claimed)
  return claimed
}
const lockFor = (id: string) =>
  new Promise<boolean>((resolve) => {
    const tellAndHold = (lock: Lock | null) => {
      resolve(lock !== null)
      return lock ? new Promise(() => {}) : undefined
    }
    navigator.locks.request(`feedback/${id}`, { ifAvailable: true }, tellAndHold).catch(() => resolve(false))
  })

let hasStarted = false

/**
 * From now on, keeps the window's feedback as it is written. Restores feedback that was put aside or whose sending was interrupted, when the
 * window starts. If there were several, the others follow at later starts.
 */
export async function restoreUnsentFeedback(): Promise<void> {
  if (hasStarted) return
  hasStarted = true
  takeFromWindow()
  const left = Object.entries(store.get(recordsAtom))
  store.sub(feedbackDraftAtom, () => {
    const draft = store.get(feedbackDraftAtom)
    // A finished draft is kept or forgotten by whoever finished it.
    if (!draft || draft.finished) return
    const { id } = draft
    if (isFeedbackWaiting(draft)) keep(draft)
    else forgetUnsentFeedback({ id })
  })
  for (const [id, kept] of left) if (await claim(id)) return bringBack(id, kept)
}

async function bringBack(id: string, { images, isBeingWritten, surface, tag, ...kept }: UnsentFeedback) {
  const pictures = await readPictures(id, images)
  // The person was faster. It waits for the next start.
  if (isFeedbackWaiting(store.get(feedbackDraftAtom)) || store.get(reportDialogAtom)) return
  const request = feedbackReport({ chatId: kept.chatId, surface, tag })
  picturesKept.set(id, pictures)
  store.set(feedbackDraftAtom, { ...newFeedbackDraft(request), ...kept, ...(!isBeingWritten && { isUnsent: true }), id, images: pictures })
  if (pictures.length < images.length) toast.error('Some images in your feedback couldn’t be restored.')
  if (isBeingWritten) return
  toast('Your feedback didn’t finish sending.', {
    description: 'It’s waiting at the bottom of the window.',
    action: { label: 'Open', onClick: () => openReportDialog(request) },
  })
}

/** Earlier builds kept feedback that was being sent in the window's own file, at first only one. */
function takeFromWindow() {
  const earlierAtom = keptAtom<Records>(WINDOW_KEPT_FILE, UNSENT_FEEDBACK_KEY, {}, (value) => {
    const single = UnsentFeedbackSchema.safeParse(value)
    return single.success
      ? { [crypto.randomUUID()]: single.data }
      : (z.record(z.string(), UnsentFeedbackSchema).safeParse(value).data ?? {})
  })
  const earlier = store.get(earlierAtom)
  if (!Object.keys(earlier).length) return
  store.set(recordsAtom, (records) => ({ ...earlier, ...records }))
  store.set(earlierAtom, RESET)
}
