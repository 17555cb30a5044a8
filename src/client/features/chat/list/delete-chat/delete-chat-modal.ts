/*
 * Holds the request to delete a chat in an atom, which opens the confirmation dialog when set.
 */
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { getDefaultStore } from 'jotai'
import { ostrelModalAtom } from '../../../../common/modals/ostrel-modal.ts'

type Asked = Pick<ChatListRow, 'archived' | 'elsewhere' | 'id' | 'title'>

/** The chat whose deletion the person is asked to confirm. */
export const deleteChatModalAtom = ostrelModalAtom<Asked>()
/**
 * Writes to the default store, so it also works outside components, where hooks can't be called.
 */
export const askToDeleteChat = ({ archived, elsewhere, id, title }: Asked): void =>
  getDefaultStore().set(deleteChatModalAtom, { archived, id, title, ...(elsewhere && { elsewhere }) })
