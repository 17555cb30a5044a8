import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { atom } from 'jotai'

/** A line that a search found in a chat, and the words that were searched. */
export type SoughtLine = { chat: ChatId; line: string; words: string }

/** Set this before opening a chat, to lead the person to the line. The chat's screen clears it once it is there. */
export const soughtLineAtom = atom<SoughtLine>()
