/*
 * Sets up the chats and the surrounding window in which browser tests show the chat screen. The
 * scene name in the page's address decides, while the module loads, which turns are written into
 * the one session. A scripted main is opened on that session and a small api made global before
 * the app's own modules are imported. The session, the main and several handles then go on window,
 * where tests use them to change what the mounted screen shows. The exported scenes differ in zoom
 * and chat id; their turns come from the name alone.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'
import type { DrawnAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { call, createSession, text } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { ICON_CONTEXT_VALUE } from '../../../kit/tools/icon-context.ts'
import { openScriptedMain } from './scripted-main.fixture.ts'

const TURNS = 240
const CHAT = '2026-05-04 Choir tour budget' as ChatId
const MINUTE_MS = 60_000
const scene = new URLSearchParams(location.search).get('name')
const isLong = scene?.startsWith('Long')

/**
 * Puts the start one minute back for each turn of a long chat, which is 4 hours for 240 turns, and
 * 20 minutes back for the others.
 */
const session = createSession(undefined, Date.now() - (isLong ? TURNS : 20) * MINUTE_MS)
if (scene === 'LongUnevenChat') {
  // Replies from one line to several screens, folded work, and turns that news started, also at the end.
  for (let turn = 0; turn < TURNS; turn++) {
    // A turn without words stands for one that news started: turns 3, 10, 17 and so on, and the
    // last three, 237 to 239.
    session.user(turn % 7 === 3 || turn >= TURNS - 3 ? [] : `Question ${turn}`)
    // Turns 5, 15, up to 235 get folded work. Tests count matches by these drawer numbers, so
    // changing the rhythm changes their totals.
    if (turn % 10 === 5) session.agent([text(`Looking in drawer ${turn}.`), call('read_file', { path: 'Scores.txt' })])
    // Turns 1, 10, 19 and so on get a list of 70 lines, which makes row heights hard to predict.
    const list = '\n- alto'.repeat(turn % 9 === 1 ? 70 : 0)
    const table = turn === 50 || turn === 60 ? '\n| Voice | Seats |\n| - | - |' : ''
    // The full stop after the number lets a search for “answer 11.” leave out 110 to 119. Only
    // turn 100 has “fugue”, three times.
    session.agent(`Answer ${turn}.${turn === 100 ? ' A fugue, a fugue, a fugue.' : ''}\n${list}${table}`)
  }
} else if (isLong) {
  for (let turn = 0; turn < TURNS; turn++) {
    // Turns 39 and 222 leave out the word “Question”, and the count of 238 in the tests rests on
    // that.
    session.user(turn === 39 ? 'Where does the Lighthouse stand?' : turn === 222 ? 'go' : `Question ${turn}`)
    session.agent(`Answer ${turn}. ${'It goes on for a while about the coach and the hostel. '.repeat(6)}`)
  }
} else if (scene !== 'StartedChat') {
  // The short chat for the remaining scenes. A started chat gets none of it, so its session stays
  // empty while the first message is being sent.
  session.user('Add the programme to the letter, with how long each half takes.')
  session.agent([
    call('read_file', { path: 'Letter to parents.docx', explanation: 'Read the letter' }),
    text(
      'The programme is in the letter, under “What we’ll sing”. I left the lengths open: they’re written on the scores, and those are in a folder I can’t see yet.',
    ),
  ])
  session.user('Then look them up there, go')
  session.agent('I need the folder with the sheet music for that.')
}
const main = openScriptedMain(session, { id: CHAT, title: 'Letter to parents' })
const api = { platform: 'linux', homeDir: '/home/maren', getFilePath: async () => '', onLeaving: () => () => {} }
Object.assign(globalThis, { api })

/**
 * Static imports are evaluated before any other code of a module. These are dynamic so that the
 * scripted main and the api are in place when the app's modules load.
 */
const { ChatScreen } = await import('./chat-screen.tsx')
const { ChatScreenServicesContext } = await import('./chat-screen-services.ts')
const { watchWriting } = await import('../../../kit/keyboard-focus/person-writes.ts')
const { findAgainForKeyboard, openFindForKeyboard } = await import('../../../kit/find/find-target.ts')
const { setArchived } = await import('../../../common/chats/set-archived.ts')
const { draftsAtom } = await import('../../../common/base/drafts.ts')
const { soughtLineAtom } = await import('../sought-line.ts')
const { getDefaultStore } = await import('jotai')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')

// As the whole window does.
watchWriting(new AbortController().signal)

type View = { wait: boolean; release: (error?: string) => void }
declare global {
  interface Window {
    main: typeof main
    session: typeof session
    call: typeof call
    ask: typeof permission
    question: typeof question
    /** Chats in view are marked as read at once, unless a test delays it. */
    view: View
    marked: { sent: number }
    drafts: () => unknown
    archive: () => Promise<void>
    /** Leads to a line, as the chat's row in a search does. */
    seek: (line: string, words: string) => void
    /** Closes the chat's tab or opens it again. */
    openTab: (isOpen: boolean) => void
  }
}

const client = new QueryClient()
/**
 * Calls that are being held back, oldest first.
 */
const views: PromiseWithResolvers<undefined>[] = []
window.main = main
window.session = session
window.call = call
window.archive = () => setArchived(client, { id: CHAT }, true)
// The window below has no jotai provider, so the components use the default store too. Reading or
// setting atoms there reaches the mounted screen.
window.drafts = () => getDefaultStore().get(draftsAtom)
window.seek = (line, words) => getDefaultStore().set(soughtLineAtom, { chat: CHAT, line, words })
window.view = {
  wait: false,
  // Settles the oldest call that is held back, failing it if an error is given. With none waiting
  // it does nothing.
  release: (error) => {
    const view = views.shift()
    if (error) view?.reject(new Error(error))
    else view?.resolve(undefined)
  },
}

/**
 * Passed to the screen as sendContext. The flag is read at the moment of the call, so setting wait
 * back to false doesn't free calls already held; each needs its own release.
 */
const readView = async () => {
  if (!window.view.wait) return undefined
  const view = Promise.withResolvers<undefined>()
  views.push(view)
  return view.promise
}

/** Places that the person marked in a file. They are sent with the next message. */
const marked = { sent: 0 }
// The same object is shared, so a test sees the count that done raises below.
window.marked = marked
const part = [{ file: { name: 'Letter.docx', path: '/home/maren/Letter.docx' }, target: 'Line 3', instruction: 'Shorter' }]
const services = {
  takeMarkedAsks: () => ({
    part,
    partNow: Promise.resolve(part),
    done: () => {
      marked.sent++
    },
    giveBack() {},
  }),
}

const asked = { answerable: true, askedAt: new Date(), computer: 'Maren’s laptop', device: 'dev_a', here: true }
/**
 * The extra fields are spread last, so a test can override any default, such as the status.
 */
const permission = (name: string, more: object = {}) =>
  ({
    ...asked,
    id: `ask-${name}`,
    askers: [{ sessionId: session.sessionId, at: new Date(), reason: 'To see how long each piece is' }],
    kind: 'folder',
    status: 'open',
    target: `/home/maren/Documents/Choir/${name}`,
    ...more,
  }) as unknown as DrawnAsk
/**
 * Takes the first one to three cards: with 2, Venue and Songs, of which Songs allows several
 * choices. It refers to the session's first message, so it can't be used with the empty session of
 * a started chat.
 */
const question = (id: string, questions: number, more: object = {}) => {
  const card = [
    { header: 'Venue', question: 'Where do we sing first?', choices: [{ label: 'Sint-Pieters' }, { label: 'The town hall' }] },
    {
      header: 'Songs',
      question: 'Which songs are in the first half?',
      choices: [{ label: 'Folk' }, { label: 'Psalms' }],
      multiSelect: true,
    },
    { header: 'Coach', question: 'Which coach do we take?', choices: [{ label: '35 seats' }, { label: '49 seats' }] },
  ].slice(0, questions)
  const words = card.map((each) => each.question)
  return {
    ...asked,
    id,
    askers: [],
    kind: 'question',
    card,
    messageId: session.messages[0].id,
    question: words[0],
    questions: words,
    ...more,
  } as unknown as DrawnAsk
}
window.ask = permission
window.question = question

/**
 * The height is divided by the zoom because CSS zoom enlarges it again: at 1.5 the box is laid out
 * at 66.7vh and fills 100vh on screen.
 */
function Window({ children, zoom = 1 }: { children: ReactNode; zoom?: number }) {
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // Ctrl+F opens find, Ctrl+G goes to the next match and Ctrl+Shift+G to the previous one.
      // Shift turns the key into “G”, hence the match in either case. Preventing the default keeps
      // the browser's own find away.
      if (!event.ctrlKey || !/^[fg]$/i.test(event.key)) return
      event.preventDefault()
      if (event.key === 'f') openFindForKeyboard()
      else findAgainForKeyboard(!event.shiftKey)
    }
    addEventListener('keydown', onKey)
    return () => removeEventListener('keydown', onKey)
  }, [])
  return (
    <QueryClientProvider client={client}>
      <LucideProvider {...ICON_CONTEXT_VALUE}>
        <TooltipProvider>
          <ChatScreenServicesContext value={services}>
            <div className="text-foreground" style={{ height: `${100 / zoom}vh`, zoom, '--app-zoom': zoom } as object}>
              {children}
            </div>
          </ChatScreenServicesContext>
          <Toaster />
        </TooltipProvider>
      </LucideProvider>
    </QueryClientProvider>
  )
}

function Screen({ chatId = CHAT }: { chatId?: ChatId }) {
  const [isOpen, setOpen] = useState(scene !== 'UnlistedChat')
  // The handle exists once the screen has mounted. Closing unmounts the chat, so opening it again
  // starts with fresh state.
  useEffect(() => {
    window.openTab = setOpen
  }, [])
  return isOpen ? (
    <ChatScreen
      chatId={chatId}
      isUp
      onGone={() => setOpen(false)}
      sendContext={readView}
      sentPrompt={scene === 'StartedChat' ? { prompt: 'Hello there' } : undefined}
    />
  ) : (
    'Closed'
  )
}

export const Chat = () => (
  <Window>
    <Screen />
  </Window>
)
/** Closed until a test has set how the chat is found. */
export const UnlistedChat = () => (
  <Window>
    <Screen chatId={'2026-05-05 Not in the list' as ChatId} />
  </Window>
)
/** The chat's first message is being sent. */
export const StartedChat = Chat
/**
 * The same component as the short chat. The name is what makes it long, because the session was
 * filled by it when the module loaded.
 */
export const LongChat = Chat
export const LongUnevenChat = Chat
export const LongZoomedChat = () => <Zoomed />
export const Zoomed = () => (
  <Window zoom={1.5}>
    <Screen />
  </Window>
)
