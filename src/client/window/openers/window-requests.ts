import { MAX_PATHS } from '../../../shared/outside-links.ts'
import type { ShowRequest } from '../../../shared/window-requests.ts'

type Notice = { title: string; description?: string }
/** What a window can do for requests from outside. */
export type RequestHandlers = {
  newChat: () => void
  newChatFromLink: (words: string, project?: string) => void
  openFile: (hostPath: string) => void
  openScreen: (href: string) => void
  missingFile: (name: string, folder?: string) => void
  say: (notice: Notice) => void
}

/** Handles one request. If something can't be opened, the message uses the app's own words, and nothing of a link but the
 * name of its file. */
export function answer(handlers: RequestHandlers, ask: ShowRequest): void {
  switch (ask.type) {
    case 'openNewChat':
      return handlers.newChat()
    case 'newChat':
      return handlers.newChatFromLink(ask.words, ask.project)
    case 'openFile':
      return handlers.openFile(ask.hostPath)
    case 'openScreen':
      return handlers.openScreen(ask.href)
    case 'missingFile':
      return handlers.missingFile(ask.name, ask.folder)
    case 'notOpened':
      return handlers.say({
        title: ask.count === 1 ? 'One more file wasn’t opened' : `${ask.count} more files weren’t opened`,
        description: `Only ${MAX_PATHS} files can be opened at once.`,
      })
    case 'fileNotOpened':
      if (ask.why === 'elsewhere') return handlers.say({ title: `“${ask.name}” is on another computer` })
      return handlers.say({ title: `“${ask.name}” can’t be opened`, description: 'Your account has no access to it.' })
    case 'pageNotOpened':
      return handlers.say({
        title: `Couldn’t open the page of ${ask.host}`,
        description: ask.why === 'noAnswer' ? 'It didn’t respond. Try the link again later.' : 'A copy couldn’t be saved in Downloads.',
      })
    case 'stayed':
      return handlers.say({
        title: ask.what === 'tab' ? 'The tab stays in its window' : 'Some tabs stay in their windows',
        description: `Moving ${ask.what === 'tab' ? 'it' : 'them'} would lose ${ask.holding}.`,
      })
    case 'linkNotOpened':
      return handlers.say({ title: 'Couldn’t open this link', description: 'It may be for a newer version of Tesselwick.' })
  }
}
