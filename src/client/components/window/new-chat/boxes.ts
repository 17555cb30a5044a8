import { atom, type createStore } from 'jotai'
import type { ComposerSnapshot } from '../../composer/composer-box.ts'
import type { SentWords } from '../../transcript/contexts.ts'

/** What the new chat of one tab writes into. */
type NewChatBox = {
  /** Null while nothing is written. */
  draftId: string | null
  /** The project picked for new chats in this tab. */
  projectId?: string
}

/** By the strip tab. */
export const newChatBoxesAtom = atom<Readonly<Record<string, NewChatBox>>>({})

type Store = Pick<ReturnType<typeof createStore>, 'set'>

/** Has a tab's box write into a draft. Words that wait to be written are that draft's, once its address is the tab's too. */
export const bindBox = (store: Store, tabId: string, draftId: string | null): void =>
  store.set(newChatBoxesAtom, (boxes) => ({ ...boxes, [tabId]: { ...boxes[tabId], draftId } }))

/** The strip tab that was asked for a new chat while its address was that of one: its words may not have a draft yet. */
export const anotherNewChatAtom = atom<{ tabId: string } | undefined>(undefined)

/** What composers last held for a draft, by its id: more than its file keeps, such as pictures that were pasted. */
export const draftSnapshotsAtom = atom<Readonly<Record<string, ComposerSnapshot>>>({})

/** What has just started a chat, by the chat: its screen shows them until their message is there. */
export const sentWordsAtom = atom<Readonly<Record<string, SentWords>>>({})
