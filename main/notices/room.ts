import { closedChatFolders } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { captureFor } from '../base/capture-exception.ts'
import type { Room } from '../room.ts'
import { startNotices } from './fetch-notices.ts'
import { installNoticesServices, type NoticesServices } from './from-above.ts'
import { notices } from './procedures.ts'
import { noteChats, noteMoveNotMade, noteStartedOver, recordSignedOut } from './record.ts'
import { onSignedOut } from './signed-out.ts'
import { openNoticesStore } from './store.ts'

/** What the bell tells: the messages of the app's makers, and what the app found on this computer. */
export function noticesRoom(services: () => NoticesServices) {
  installNoticesServices(services)
  let stop = () => {}
  return {
    procedures: { notices },
    starts({ userDataDir }) {
      openNoticesStore(userDataDir)
      onSignedOut(recordSignedOut)
      stop = startNotices()
    },
    opens() {
      const startedOver = services().startedOver()
      if (startedOver) noteStartedOver(startedOver)
      const moveNotMade = services().moveNotMade()
      if (moveNotMade) noteMoveNotMade(moveNotMade)
      closedChatFolders()
        .then((folders) => noteChats('chatsClosed', folders.length))
        .catch(captureFor('notices'))
    },
    leaving: () => [{ name: 'notices', withinMs: 100, run: () => stop() }],
  } satisfies Room
}
