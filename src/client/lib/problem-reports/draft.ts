import { withoutChatWords } from '@tesselwick/shared/chat-words.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { redactSecrets } from '@tesselwick/shared/secrets.ts'
import { atom, getDefaultStore } from 'jotai'
import type { Capture } from '../../../shared/captures.ts'
import type { FeedbackRequest } from './requests.ts'

export type Writeup = { title: string; text: string }

export type AttachedImage = {
  id: string
  name: string
  size: number
  file: File
  /** The picture as a data URL. */
  src: string
  /** The window capture that it was taken from. */
  capture?: Capture
}

/** What the person has put together for the makers. It outlives its dialog, and waits at the window's foot meanwhile. */
export type FeedbackDraft = {
  /** Names what is kept of it while it is sent. */
  id: string
  /** What it was begun for. The report dialog holds this very request while it shows the draft. */
  request: FeedbackRequest
  chatId?: string
  /** The chat that attached captures show; it counts while `chatId` is absent. */
  captureChat?: string
  note: string
  writeups: readonly Writeup[]
  images: readonly AttachedImage[]
  /** Captures that came with requests, yet to be read. */
  pendingCaptures: readonly Capture[]
  sendChat: boolean
  sendActions: boolean
  tag?: string
  onSent: readonly (() => void)[]
  /** Asked for meanwhile, about another chat. */
  offered?: FeedbackRequest
  /** The person has sent it once, without success: whatever it holds is meant. */
  isUnsent?: true
  /** It was sent or thrown away. */
  finished: boolean
}

const MAX_TITLE_LENGTH = 300
const store = getDefaultStore()

/** A provider's answer to a failed request may repeat the key that it was given, and the chat, which the person may leave out. */
const withoutEchoes = ({ text, title }: Writeup): Writeup => ({ title: withoutEcho(title), text: withoutEcho(text) })
const withoutEcho = (text: string) => redactSecrets(withoutChatWords(text))

/** The window's one draft. */
export const feedbackDraftAtom = atom<FeedbackDraft>()

export const newFeedbackDraft = (request: FeedbackRequest): FeedbackDraft => ({
  id: crypto.randomUUID(),
  request,
  chatId: request.chatId,
  note: '',
  writeups: request.writeup ? [withoutEchoes(request.writeup)] : [],
  images: [],
  pendingCaptures: request.captures ?? [],
  sendChat: true,
  sendActions: false,
  tag: request.tag,
  onSent: request.onSent ? [request.onSent] : [],
  finished: false,
})

export const chatOfDraft = ({ captureChat, chatId }: FeedbackDraft): string | undefined => chatId ?? captureChat

/** Whether a draft holds something that the person may come back to. */
export const isFeedbackWaiting = (draft: FeedbackDraft | undefined): draft is FeedbackDraft =>
  draft !== undefined &&
  !draft.finished &&
  (draft.isUnsent === true ||
    draft.note.trim() !== '' ||
    draft.writeups.length > 0 ||
    draft.images.length > 0 ||
    draft.pendingCaptures.length > 0)

/** The draft with what another request brings. One about another chat is only noted: the person says which of the two they mean. */
export function withRequest(draft: FeedbackDraft, request: FeedbackRequest): FeedbackDraft {
  const { captures = [], chatId, onSent, tag, writeup } = request
  const about = chatOfDraft(draft)
  if (chatId !== undefined && about !== undefined && chatId !== about) return { ...draft, offered: request }
  const added = writeup && withoutEchoes(writeup)
  const isNew = added && !draft.writeups.some(({ text, title }) => title === added.title && text === added.text)
  return {
    ...draft,
    chatId: draft.chatId ?? chatId,
    offered: undefined,
    onSent: onSent ? [...draft.onSent, onSent] : draft.onSent,
    pendingCaptures: [...draft.pendingCaptures, ...captures],
    tag: draft.tag ?? tag,
    writeups: isNew ? [...draft.writeups, added] : draft.writeups,
  }
}

/** Goes on with the draft that waits, or begins one; answers the request that the dialog is to show. */
export function takeUpFeedback(request: FeedbackRequest): FeedbackRequest {
  const draft = store.get(feedbackDraftAtom)
  const next = !isFeedbackWaiting(draft) ? newFeedbackDraft(request) : request === draft.request ? draft : withRequest(draft, request)
  store.set(feedbackDraftAtom, next)
  return next.request
}

/** Changes a draft, unless another has taken its place. */
export function changeFeedback(id: string, change: (draft: FeedbackDraft) => Partial<FeedbackDraft>): void {
  store.set(feedbackDraftAtom, (draft) => (draft?.id === id ? { ...draft, ...change(draft) } : draft))
}

const firstLine = (text: string) => text.trim().split(/\r?\n/, 1)[0]

/** How a draft is called where there is room for a line. */
export const feedbackLabel = ({ note, writeups }: FeedbackDraft): string => firstLine(note) || writeups[0]?.title || 'Feedback'

/** What the report is called. */
export const feedbackTitle = (draft: FeedbackDraft): string =>
  startOfText(firstLine(draft.note), MAX_TITLE_LENGTH) ||
  draft.writeups[0]?.title ||
  (chatOfDraft(draft) === undefined ? 'Feedback' : 'Feedback about a chat')
