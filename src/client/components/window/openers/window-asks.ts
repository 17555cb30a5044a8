import type { WindowAsk } from '../../../../shared/window-asks.ts'

type Notice = { title: string; description: string }
/** What a window does for what is asked from outside it. */
export type AskHandlers = {
  newChat: () => void
  newChatFromLink: (words: string, project?: string) => void
  openFile: (hostPath: string) => void
  openScreen: (href: string) => void
  missingFile: (name: string, folder?: string) => void
  say: (notice: Notice) => void
}

/** Puts up one ask. What could not be opened is said in words of ours: whoever wrote a link has no say in them. */
export function answer(handlers: AskHandlers, ask: WindowAsk): void {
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
        description: 'A link can only open a few files at once.',
      })
    case 'pageNotOpened':
      return handlers.say({
        title: `Couldn’t open the page of ${ask.host}`,
        description: ask.why === 'noAnswer' ? 'It didn’t respond. Try the link again later.' : 'A copy couldn’t be saved in Downloads.',
      })
    case 'linkNotOpened':
      return handlers.say({ title: 'Couldn’t open this link', description: 'It may be for a newer version of Tesselwick.' })
  }
}
