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
  /** The window capture from which the picture was made. */
  capture?: Capture
}

/** Feedback that the person is writing to the developers. It outlives its dialog, and then waits at the bottom of the window. */
export type FeedbackDraft = {
  /** Identifies the stored copy while the feedback is being sent. */
  id: string
  /** The request for which the draft was created. While the report dialog shows the draft, it holds this same object. */
  request: FeedbackRequest
  chatId?: string
  /** The chat that the attached captures show. Only used without a `chatId`. */
  captureChat?: string
  note: string
  writeups: readonly Writeup[]
  images: readonly AttachedImage[]
  /** Captures that came with requests and haven't been read yet. */
  pendingCaptures: readonly Capture[]
  sendChat: boolean
  sendActions: boolean
  tag?: string
  onSent: readonly (() => void)[]
  /** A request about another chat that arrived meanwhile. */
  offered?: FeedbackRequest
  /** The person tried to send this and it failed, so everything in it is intended. */
  isUnsent?: true
  /** The draft was sent or discarded. */
  finished: boolean
}

const MAX_TITLE_LENGTH = 300
const store = getDefaultStore()

/** A provider's error message may repeat the key that it was given, or parts of the chat, which the person may not want to send. */
const withoutEchoes = ({ text, title }: Writeup): Writeup => ({ title: withoutEcho(title), text: withoutEcho(text) })
const withoutEcho = (text: string) => redactSecrets(withoutChatWords(text))

/** The window's only draft. */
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

/** Whether a draft contains anything that the person may want to come back to. */
export const isFeedbackWaiting = (draft: FeedbackDraft | undefined): draft is FeedbackDraft =>
  draft !== undefined &&
  !draft.finished &&
  (draft.isUnsent === true ||
    draft.note.trim() !== '' ||
    draft.writeups.length > 0 ||
    draft.images.length > 0 ||
    draft.pendingCaptures.length > 0)

/**
 * Adds the content of another request to the draft. If that is about another chat, it is only remembered, and the person decides which of
 * the two they mean.
 */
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

/** Continues the waiting draft, or starts a new one. Returns the request that the dialog must show. */
export function takeUpFeedback(request: FeedbackRequest): FeedbackRequest {
  const draft = store.get(feedbackDraftAtom)
  const next = !isFeedbackWaiting(draft) ? newFeedbackDraft(request) : request === draft.request ? draft : withRequest(draft, request)
  store.set(feedbackDraftAtom, next)
  return next.request
}

/** Changes a draft, unless another one has replaced it. */
export function changeFeedback(id: string, change: (draft: FeedbackDraft) => Partial<FeedbackDraft>): void {
  store.set(feedbackDraftAtom, (draft) => (draft?.id === id ? { ...draft, ...change(draft) } : draft))
}

const firstLine = (text: string) => text.trim().split(/\r?\n/, 1)[0]

/** Returns a draft's name where there is room for one line. */
export const feedbackLabel = ({ note, writeups }: FeedbackDraft): string => firstLine(note) || writeups[0]?.title || 'Feedback'

export const feedbackTitle = (draft: FeedbackDraft): string =>
  startOfText(firstLine(draft.note), MAX_TITLE_LENGTH) ||
  draft.writeups[0]?.title ||
  (chatOfDraft(draft) === undefined ? 'Feedback' : 'Feedback about a chat')
