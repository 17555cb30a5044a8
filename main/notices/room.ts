/*
 * Ties the notices to the app's life. Starting opens the store and begins the work that leaving
 * later stops; opening a workspace clears settled notices and then records what this launch found.
 */
import { closedChatFolders } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { captureFor } from '../base/capture-exception.ts'
import { followPlaces } from '../base/files/moves.ts'
import type { Room } from '../room.ts'
import { startNotices } from './fetch-notices.ts'
import { appAroundNotices, noticesServices } from './services.ts'
import { notices } from './procedures.ts'
import { followMoveInNotices, forgetSettled, noteChatsClosed, noteMoveNotMade, noteStartedOver, recordSignedOut } from './record.ts'
import { onSignedOut } from '../platform/sign-in/signed-out.ts'
import { openNoticesStore } from './store.ts'

/**
 * Does nothing until starts replaces it, so that leaving can call it at any time.
 */
let stop = () => {}

/** The notices in the bell: messages from the app's makers, and what the app found on this computer. */
export const noticesRoom = {
  procedures: { notices },
  needs: [appAroundNotices],
  starts({ userDataDir }) {
    // Comes first, because recording a sign-out reads the store, and getNoticesStore throws until
    // it is open.
    openNoticesStore(userDataDir)
    onSignedOut(recordSignedOut)
    stop = startNotices()
  },
  opens() {
    forgetSettled()
    const { moveNotMade, startedOver } = noticesServices()
    const before = startedOver()
    if (before) noteStartedOver(before)
    const move = moveNotMade()
    if (move) noteMoveNotMade(move)
    // Not awaited, so opening doesn't wait for it. A count of 0 deletes an earlier notice.
    closedChatFolders()
      .then((folders) => noteChatsClosed(folders.length))
      .catch(captureFor('notices'))
  },
  follows: () => followPlaces((from, to) => followMoveInNotices({ from, to })),
  leaving: () => [{ name: 'notices', withinMs: 100, run: () => stop() }],
} satisfies Room
