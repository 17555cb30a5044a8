/*
 * Builds the conversations that the browser tests open, one exported component for each scene.
 * Sessions are written with the transcript fixture, turned into messages and drawn by `Chat`,
 * which surrounds `Transcript` with the scroller and the contexts it is given. Callbacks write
 * what happened into the page's title. Scenes that change over time put functions on `window` in
 * an effect, so these can only be called after the scene has mounted.
 */
import '../../../../common/base/rpc/silent-main.fixture.ts'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useEffect, useState, type ReactNode } from 'react'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { call, createSession, note, text, thought, transcriptOf } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import { TranscriptProjection, type TranscriptPage } from '@tesselwick/workspace/lib/transcript/feed.ts'
import { applyFeedEvent } from '@tesselwick/workspace/lib/transcript/held-page.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import { ComputersHoldingContext } from '../../../../common/files/use-computers-holding.ts'
import { HostPathsContext } from '../../../../common/files/use-host-paths.ts'
import { TooltipProvider } from '../../../../kit/ui/tooltip.tsx'
import { Toaster } from '../../../../kit/ui/toast/index.ts'
import { ChatCommandsContext, TranscriptSurfaceContext } from '../chat-commands.ts'
import { ErrorServicesContext } from '../errors/error-services.ts'
import {
  MessageScroller,
  MessageScrollerButton,
  MessageScrollerContent,
  MessageScrollerProvider,
  MessageScrollerViewport,
} from '../message-scroller/index.ts'
import { separatorDayLabel } from '../notes/separator.tsx'
import { NextStepsContext } from '../reply-footer/next-steps.tsx'
import { TranscriptRecordsContext } from '../records-context.ts'
import { Transcript, type TranscriptProps } from './transcript.tsx'
import { TurnPiecesContext, type TurnPieces } from './turn-pieces.ts'

/**
 * The names that tests use to drive and read a scene. A scene sets just the ones it needs: `Long`
 * sets `write` and `drawn`, `Streaming` sets `framesSeen`, and both `Streaming` and `FallenSilent`
 * set `play`. Elsewhere they are undefined, whatever the types say.
 */
declare global {
  interface Window {
    drawn: Record<string, number>
    write: (words: string) => void
    framesSeen: string[]
    play: () => void
    dayWords: (date: number, now: number) => string
  }
}

/**
 * Shared by the scenes on a page. `WaitingForConnection` writes a chat's status into it before
 * that chat is drawn.
 */
const client = new QueryClient()
const CHAT_ID = '2026-05-04 Choir tour budget' as ChatId
const MINUTE_MS = 60_000
/**
 * Paths below `elsewhere/` resolve to null, and others to a place in the home folder. A null path
 * is one that this computer doesn't have, and `computersHolding` then supplies the name for its
 * card.
 */
const hostPaths = async ({ filePaths }: { filePaths: string[] }) =>
  Object.fromEntries(filePaths.map((path) => [path, path.startsWith('elsewhere/') ? null : `/home/maren/Choir/${path}`]))
/**
 * Gives the same computer for whichever path is asked about, so it relies on being asked about the
 * missing ones.
 */
const computersHolding = async ({ filePaths }: { filePaths: string[] }) =>
  Object.fromEntries(filePaths.map((path) => [path, 'Maren’s laptop']))

/**
 * A scene must say what is in the transcript and whether it runs. The remaining props have
 * defaults in `Chat`.
 */
type SceneProps = Pick<TranscriptProps, 'isRunning' | 'messages' | 'sessionId'> & Partial<TranscriptProps> & { zoom?: number }

/** A transcript like on the chat's screen. */
function Chat({ zoom = 1, ...props }: SceneProps) {
  // The height is divided by the zoom because the zoom enlarges it again: at 1.5 it is 66.7vh,
  // which is drawn as a full window. `props` are spread last on `Transcript`, so a scene can
  // replace any default before them. `autoScroll` follows `isRunning`.
  return (
    <Surroundings>
      <div className="bg-background text-foreground" style={{ zoom, height: `${100 / zoom}vh` }}>
        <MessageScrollerProvider autoScroll={props.isRunning}>
          <MessageScroller>
            <MessageScrollerViewport>
              <MessageScrollerContent className="mx-auto w-[min(var(--transcript-column),calc(100%-50px))] pt-4 pb-10">
                <Transcript
                  chatId={CHAT_ID}
                  hasOlder={false}
                  isLoadingOlder={false}
                  onBranch={async () => {}}
                  onChooseModel={() => (document.title = 'choose')}
                  onLoadOlder={() => {}}
                  onModelChange={(uri) => (document.title = uri)}
                  onRetry={(prompt) => (document.title = prompt)}
                  onRunAgain={() => (document.title = 'again')}
                  {...props}
                />
              </MessageScrollerContent>
            </MessageScrollerViewport>
            <MessageScrollerButton className="absolute bottom-4 left-1/2" />
          </MessageScroller>
        </MessageScrollerProvider>
      </div>
    </Surroundings>
  )
}

const Surroundings = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={client}>
    <TooltipProvider>
      <HostPathsContext value={hostPaths}>
        <ComputersHoldingContext value={computersHolding}>
          <ErrorServicesContext value={{ openProviderSettings: () => (document.title = 'settings') }}>{children}</ErrorServicesContext>
        </ComputersHoldingContext>
      </HostPathsContext>
      <Toaster />
    </TooltipProvider>
  </QueryClientProvider>
)

/**
 * Metadata for a reply that the automatic choice of model answered. It is spread into other
 * metadata where a scene also needs an error or an unfinished reply.
 */
const AUTO = {
  modelId: 'auto',
  aiGatewayModel: { uri: 'tesselwick:auto', canonicalId: 'auto', providerId: 'tesselwick/auto', name: 'Auto' },
}
/**
 * A long answer with a wide table and a block of files. The sums are right, with whole euros in
 * the last column: 34 times € 17.25 is € 586.50, shown as € 587. Of the three files, the one below
 * `elsewhere/` is not on this computer, and the one with a slash at its end is a folder.
 */
const BUDGET = `With 34 of you, it comes to **€ 227.75 each**. Book the hostel first: its price holds until 15 January.

| What it covers | Each | All 34 |
| --- | ---: | ---: |
| Coach, four days | € 96.50 | € 3,281 |
| Hostel with breakfast, three nights | € 114.00 | € 3,876 |
| Entry and city tax | € 17.25 | € 587 |
| **Total** | **€ 227.75** | **€ 7,744** |

\`\`\`files
Tour budget.xlsx
elsewhere/Old budget with a name that is far too long for a card in a narrow window.ods
Sheet music/
\`\`\``
/**
 * The calls share one `activity` and differ in their `explanation`, so neighbors can be told apart
 * within the same activity.
 */
const read = (explanation: string, filePath: string) => call('read_file', { activity: 'Read the offers', explanation, filePath })

/** A conversation from today. The scene chooses what the agent is doing at its end. */
function conversation(ends: 'asking' | 'failed' | 'working') {
  // Counted back from the present, so that the times and running clocks look current whenever the
  // scene is opened.
  const chat = createSession(undefined, Date.now() - 100 * MINUTE_MS)
  chat.user('What does the tour cost each of us, with the coach and the hostel?')
  chat.agent(
    [
      read('Read the coach company’s offer', 'Coach offer.pdf'),
      read('Read the hostel’s offer', 'Hostel.pdf'),
      text('Both offers are there. Now I look up the entry.'),
      call('web_fetch', { activity: 'Look up the entry', explanation: 'Open the castle’s page', url: 'https://castle.example.org/' }),
      text(BUDGET),
    ],
    AUTO,
  )
  // Names the same list twice, as an attachment and as a path in the text. The text also has a
  // link that is followed by a full stop and a line break, where finding the end of the link
  // matters.
  chat.user([
    note('attachments', {
      files: [
        {
          filename: 'Sign-up list.csv',
          filePath: 'Sign-up list.csv',
          agentPath: 'Sign-up list.csv',
          mimeType: 'text/csv',
          modifiedAt: 1,
          size: 900,
        },
      ],
      folders: [{ path: '/home/maren/Documents/Choir' }],
    }),
    text(
      'Five more want to come, see /home/maren/Documents/Choir/Sign-up list.csv and https://coaches.example.org/49.\nDoes the coach still fit?',
    ),
  ])
  const offer = call('read_file', { activity: 'Read the coach company’s offer', explanation: 'Read the offer', filePath: 'Offer.pdf' })
  // The output's `processId` equals the id of the command in `scene`. This ties a call that has
  // returned to a process that still runs, so both must change together.
  const count = call(
    'bash',
    { activity: 'Count who has signed up', explanation: 'Count the list', command: 'grep -c yes list.csv' },
    { output: { processId: 'preview' } },
  )
  if (ends === 'working') {
    const compare = { activity: 'Work out the price for 39', explanation: 'Comparing the 35-seat and the 49-seat coach', command: 'bc' }
    // The call's metadata and the `stepFacts` note carry this same id. With two different ids, the
    // count of offers would belong to no step.
    const id = StoreId.newPartId()
    const counts = [{ count: 12, label: 'offers compared' }]
    // The last call has neither an output nor an end, and `finishedAt: undefined` keeps the whole
    // reply open. Both are needed for a turn that is still at work. The call was created 14
    // seconds ago.
    chat.agent(
      [
        offer,
        count,
        call('bash', compare, {
          state: 'input-available',
          output: undefined,
          metadata: { id, startedAt: new Date(), createdAt: new Date(Date.now() - 14_000), endedAt: undefined } as never,
        }),
        note('stepFacts', { step: id, settled: false, apps: [], counts, files: [], hosts: [] }),
      ],
      { ...AUTO, finishedAt: undefined },
    )
  } else if (ends === 'asking') {
    // The reply is open although its last call isn't marked as waiting. The card itself isn't in
    // these messages: `scene` reports it through `hasCard`.
    chat.agent([offer, thought('They are 39 now.'), call('bash', { activity: 'Look up how long the pieces are', command: 'ls' })], {
      ...AUTO,
      finishedAt: undefined,
    })
  } else {
    // The error explains itself at two levels. `classification` says that a usage limit was
    // reached, and the message inside `responseBody` speaks of the credit balance. The browser
    // test looks for words on both, and for the status 429 among the details.
    chat.agent([offer, count], {
      modelId: 'claude-sonnet-4-5',
      aiGatewayModel: { uri: 'anthropic:sonnet', name: 'Claude Sonnet 4.5', providerName: 'Anthropic', params: { provider: 'anthropic' } },
      error: {
        kind: 'api-call',
        classification: 'usage-limit',
        message: 'Too many requests',
        statusCode: 429,
        url: 'https://api.anthropic.example/v1/messages',
        responseBody: '{"error":{"type":"billing","message":"Your credit balance is too low to reach the API."}}',
      },
    })
  }
  return chat
}

/**
 * Returns a component for one ending, so that the exports below differ only in their arguments.
 */
const scene = (ends: Parameters<typeof conversation>[0], zoom = 1) =>
  function Conversation() {
    // The function form builds the chat once. Building it on each render would give the messages
    // new ids and times.
    const [chat] = useState(() => conversation(ends))
    const { sessionId } = chat
    const commands = [{ id: 'preview', sessionId, command: 'npm run preview -- --port 4100', startedAt: Date.now() - 72_000 }]
    return (
      <ChatCommandsContext value={commands}>
        <TranscriptSurfaceContext value={{ onStopCommand: ({ id }) => (document.title = `stop ${id}`) }}>
          <TurnPiecesContext value={{ UndoReplyFiles }}>
            <Chat
              hasCard={ends === 'asking'}
              isRunning={ends !== 'failed'}
              messages={chat.transcript()}
              sessionId={sessionId}
              zoom={zoom}
            />
          </TurnPiecesContext>
        </TranscriptSurfaceContext>
      </ChatCommandsContext>
    )
  }
/**
 * Puts the number of messages it was given into its title, where a test can read it: a turn with
 * one reply gives `Undo 1`.
 */
const UndoReplyFiles = ({ messages }: { messages: readonly unknown[] }) => <button title={`Undo ${messages.length}`}>↶</button>
export const Working = scene('working')
export const Failed = scene('failed')
export const Asking = scene('asking')
export const ZoomedWorking = scene('working', 1.5)
export const ZoomedFailed = scene('failed', 1.5)

/** Tasks, a message from the chat, a stop, dictated text, and suggestions for the next message. */
export function Others() {
  // Chat and task are made together and kept together, because the chat's first reply refers to
  // the task by its id.
  const [{ chat, tasks }] = useState(others)
  return (
    <TranscriptRecordsContext value={{ tasks }}>
      <TurnPiecesContext value={PIECES}>
        <NextStepsContext
          value={{
            isBoxEmpty: true,
            lines: ['Write to the coach company', 'Put the price for 39 into the budget, and tell the parents what changed'],
            onSend: (line) => (document.title = line),
          }}
        >
          <Chat isRunning={false} messages={chat.transcript()} sessionId={chat.sessionId} />
        </NextStepsContext>
      </TurnPiecesContext>
    </TranscriptRecordsContext>
  )
}
/**
 * Defined outside the component, so the context gets the same object on each render and doesn't
 * make its readers draw again.
 */
const PIECES: TurnPieces = { openTask: (id) => (document.title = `task ${id}`) }

/**
 * Starts 26 hours ago, which falls on an earlier day at whatever time the scene is opened, even
 * after a day of 25 hours.
 */
function others() {
  const chat = createSession(undefined, Date.now() - 26 * 60 * MINUTE_MS)
  // Only the id of this second session is used. It appears in the output of the `agent start` call
  // and as the id of the listed task, which is how the two can be matched.
  const task = createSession().sessionId
  chat.user([
    note('fromChat', { kind: 'assignment', text: 'Compare the three coach companies. Say which one has 49 seats.', chat: 'chat' } as never),
  ])
  chat.agent(
    [
      call('bash', { command: 'agent start' }, { output: { handOffs: [{ kind: 'created', sessionId: task }] } }),
      text('I have started on it.'),
    ],
    AUTO,
  )
  // The tags are part of the message's text and mark it as dictated.
  chat.user('<dictated>and ask them whether the driver stays the night</dictated>')
  // Stopped by the person in the middle of a word: `reason: 'person'` tells this apart from an
  // abort by the app, as in `ClosedWithoutConnection`.
  chat.agent([text('Two of them include the drive')], { ...AUTO, error: { kind: 'aborted', reason: 'person', message: 'Stopped' } })
  chat.user('Go on.')
  // The source is a part of its own beside the text, not a link within it.
  chat.agent(
    [
      text('All three include the driver’s night. **Van Damme** has the larger coach.'),
      { type: 'source-url', sourceId: '1', title: 'Coaches with 49 seats', url: 'https://coaches.example.org/49' } as never,
    ],
    AUTO,
  )
  const at = new Date()
  // `status.line` and `step` hold the same words, as the task is still on that step.
  const tasks: ListedTask[] = [
    {
      id: task,
      chatId: 'chat' as ListedTask['chatId'],
      handle: 't1',
      title: 'Compare coach companies',
      createdAt: at,
      updatedAt: at,
      slices: [],
      status: { kind: 'running', line: 'Read the second offer' },
      step: 'Read the second offer',
      stoppable: true,
      working: true,
    },
  ]
  return { chat, tasks }
}

/** A question that was answered on two computers. */
export function Overtaken() {
  const [chat] = useState(() => {
    const session = createSession()
    session.user('Print the posters.')
    // The answer that counted is Red, stored in the call's output. Blue appears nowhere in the
    // transcript: it comes from `OvertakenAnswers` below.
    const questions = [{ question: 'Which color?', header: '', choices: [{ label: 'Red' }, { label: 'Blue' }] }]
    session.agent(
      [call('choose', { questions }, { output: { answer: { replies: [{ picked: ['Red'] }] }, asked: true } }), text('They are red.')],
      AUTO,
    )
    return session
  })
  return (
    <TurnPiecesContext value={{ OvertakenAnswers }}>
      <Chat isRunning={false} messages={chat.transcript()} sessionId={chat.sessionId} />
    </TurnPiecesContext>
  )
}
/**
 * Draws one line for each question it receives, so the line is visible exactly where the
 * transcript asks for overtaken answers.
 */
const OvertakenAnswers = ({ questions }: { questions: readonly string[] }) => questions.map((id) => <p key={id}>Another answer: Blue</p>)

/** An answer to a permission card, a change of model, and other chats that the agent organised. */
export function Notes() {
  const [chat] = useState(() => {
    const session = createSession(undefined, Date.now() - 10 * MINUTE_MS)
    session.user('Put my chats about the tour in order.')
    // This reply ends with the request, and the next message carries only the answer to it. The
    // reply after that carries on the same work.
    session.agent([call('ask_permission', { activity: 'Ask for the folder' })], AUTO)
    session.user([note('permissionAnswer', { answer: 'always', kind: 'folder', target: '/home/maren/Choir/Tour 2027' })])
    session.agent([call('bash', { activity: 'Look through the chats', command: 'chat list' }), text('They are in order.')], AUTO)
    // `at` runs from 0 to 6, so the titles go from day 1 to day 7. Seven is more than the card
    // lists at first, and the test expects day 7 as its last entry.
    session.agent(
      [
        note('chatChanges', {
          changes: Array.from({ length: 7 }, (_, at) => ({
            chat: `2026-05-0${at + 1} Tour`,
            field: 'title' as const,
            before: 'Tour',
            after: `Tour, day ${at + 1}`,
          })),
        }),
      ],
      AUTO,
    )
    const side = { modelId: 'gpt-5', name: 'GPT 5', provider: 'openai', providerName: 'OpenAI' }
    // The note stands in the message that is sent to the new model, and the reply after it comes
    // from that model. The text ends with a line in Hebrew, whose exclamation mark belongs on the
    // left.
    session.user([
      note('modelChange', { from: { modelId: 'tesselwick/auto', name: 'Auto' }, to: side }),
      text('And now the photos?\nתודה!'),
    ])
    session.agent('They are in order too.', {
      modelId: 'gpt-5',
      aiGatewayModel: { uri: 'openai:gpt-5', name: 'GPT 5', providerName: 'OpenAI' },
    })
    return session
  })
  const messages = chat.transcript()
  // The first message comes from the studio and the later ones from the laptop, so the move shows
  // at the next message that opens a turn. Replies get a computer too, but only the opening
  // messages are compared.
  const sent = messages.map((message, index) => ({ ...message, writtenOn: index ? LAPTOP : STUDIO }))
  return <Chat isRunning={false} messages={sent} sessionId={chat.sessionId} />
}
/**
 * A move needs both another device and another name. `here` is true for the laptop alone, which
 * gives “Continued on this computer”.
 */
const STUDIO = { device: 'a' as DeviceId, here: false, name: 'Studio' }
const LAPTOP = { device: 'b' as DeviceId, here: true, name: 'Laptop' }

/** A chat with 300 turns. `write` adds text to its last reply. Each turn counts how often it is drawn. */
export function Long() {
  const [{ page, sessionId }, setState] = useState(longChat)
  useEffect(() => {
    // Uses the newest state instead of the one from the first render, so that several calls in a
    // row add up and the effect needn't run again.
    window.write = (words) => setState((state) => ({ ...state, page: state.grow(state.page, words) }))
  }, [])
  return (
    <TurnPiecesContext value={COUNTING}>
      <Chat isRunning messages={page.messages} sessionId={sessionId} />
    </TurnPiecesContext>
  )
}
/**
 * Draws nothing and only counts. Each reply in this chat ends with a `ratingCard` note, so drawing
 * a turn again raises the number for its message. The object stays the same between renders: a new
 * one would make the cards draw again and spoil the count.
 */
const COUNTING: TurnPieces = {
  RatingCard: ({ part }) => {
    window.drawn ??= {}
    window.drawn[part.metadata.messageId] = (window.drawn[part.metadata.messageId] ?? 0) + 1
    return null
  },
}

function longChat() {
  const chat = createSession()
  let reply: SessionMessage | undefined
  // The last of the 300 replies, number 299, stays open: its text is still streaming and it has no
  // `finishedAt`. The others are complete.
  for (let at = 0; at < 300; at++) {
    chat.user(`Question ${at}`)
    reply = chat.agent(
      [text(`Answer ${at}.`, at === 299 ? 'streaming' : 'done'), note('ratingCard', {})],
      at === 299 ? { finishedAt: undefined } : {},
    )
  }
  // Adds words the way a live transcript receives them, as a patch that holds only the new text
  // and names the message and part it belongs to. After the loop, `reply` is the last answer, and
  // its part 0 is the text before the rating note.
  const grow = (page: TranscriptPage, words: string): TranscriptPage => {
    const part = reply!.parts[0]
    return applyFeedEvent(page, {
      kind: 'change',
      removed: [],
      upserted: [],
      patches: [{ kind: 'append', messageId: reply!.id, partId: part.metadata.id, text: words }],
    })
  }
  return { grow, page: { hasOlder: false, messages: chat.transcript() }, sessionId: chat.sessionId }
}

/**
 * The browser test searches for “Here” and “holds until January.”, the start and the end of this
 * text, so these can't change here alone.
 */
const TYPED = `Here is what it comes to for the thirty-nine of you, with the larger coach and the driver’s night.

| What | Each |
| --- | ---: |
| Coach with 49 seats | € 82.50 |
| Hostel | € 114.00 |
| Entry | € 17.25 |

Book the hostel first: its price holds until January.`

/** `play` streams a reply in pieces that may end within a word, followed by a step. The text of every frame is recorded. */
export function Streaming() {
  // Kept in state so that `play` stays the same function and the effect that depends on it runs
  // once.
  const [{ page, play, sessionId }] = useState(streamingChat)
  const [state, setState] = useState({ isRunning: true, page })
  useEffect(() => {
    window.play = () => {
      window.framesSeen = []
      // Records the text of the turns and then asks for the next frame, so it goes on after the
      // reply has ended. Frames in which nothing changed are recorded as well.
      const look = () => {
        window.framesSeen.push(
          [...document.querySelectorAll<HTMLElement>('[data-slot=turn-body]')].map((body) => body.innerText).join('\n'),
        )
        requestAnimationFrame(look)
      }
      // Starts before the reply does, so that its first piece can't be missed.
      requestAnimationFrame(look)
      play(setState)
    }
  }, [play])
  return <Chat isRunning={state.isRunning} messages={state.page.messages} sessionId={sessionId} />
}

function streamingChat() {
  const chat = createSession(undefined, Date.now() - 10_000)
  chat.user('What does it cost for 39?')
  // Turns changes of the session into feed events. `reset` gives the event for the first page, and
  // each later `update` builds on what the projection has already seen, so the events have to be
  // applied in order.
  const projection = new TranscriptProjection()
  const first = applyFeedEvent(undefined, projection.reset(chat.messages))
  const play = (show: (state: { isRunning: boolean; page: TranscriptPage }) => void) => {
    let page = first
    const reply = chat.agent([text('', 'streaming')], { finishedAt: undefined })
    // An update without an event leaves the page as it was. The state is still shown, because
    // `isRunning` may have changed.
    const send = (changed: SessionMessage, isRunning = true) => {
      const event = projection.update({ changed: [changed], removed: [] as MessageId[] })
      if (event) page = applyFeedEvent(page, event)
      show({ isRunning, page })
    }
    const [words] = reply.parts
    let length = 0
    const timer = setInterval(() => {
      // 23 characters every 40 ms rarely end between words. The first piece is “Here is what it
      // comes t”, which has to be drawn without its last letter.
      length += 23
      const isOver = length >= TYPED.length
      const part = { ...words, text: TYPED.slice(0, length), state: isOver ? 'done' : 'streaming' } as typeof words
      if (!isOver) return send({ ...reply, parts: [part] })
      // The timer has to stop here, or the step and the second answer would be added again 40 ms
      // later.
      clearInterval(timer)
      // Written as a reply of its own only to get its parts. They are then sent as further parts
      // of the first reply, so that the transcript sees one growing message.
      const after = chat.agent([call('bash', { activity: 'Put it into the budget', command: 'ls' }), text('It is in the budget.')])
      send({ ...reply, parts: [part, ...after.parts] })
      // The reply stays open for 3 seconds with its step in sight. Only then does it get its end,
      // and the turn stops running, which lets its work fold.
      return setTimeout(
        () =>
          send(
            { ...reply, metadata: { ...reply.metadata, finishedAt: new Date(), modelId: 'auto' }, parts: [part, ...after.parts] },
            false,
          ),
        3000,
      )
    }, 40)
  }
  return { page: first, play, sessionId: chat.sessionId }
}

/** `play` streams the beginning of a sentence, after which the provider falls silent. */
export function FallenSilent() {
  const [chat] = useState(() => {
    const session = createSession(undefined, Date.now() - 60_000)
    session.user('Can it be long?')
    return session
  })
  const [messages, setMessages] = useState(() => transcriptOf(chat.messages))
  useEffect(() => {
    window.play = () => {
      // The text breaks off inside a word, and `providerAsked` names who is being waited for.
      const reply = chat.agent([text('It can be lo', 'streaming')], { finishedAt: undefined, providerAsked: 'openai' })
      // Builds the transcript again from the question and a changed copy of the reply. The
      // session's own reply isn't touched.
      const show = (metadata: Partial<SessionMessage['metadata']>) =>
        setMessages(transcriptOf([chat.messages[0], { ...reply, metadata: { ...reply.metadata, ...metadata } } as SessionMessage]))
      show({})
      // The silence is reported after one second but dated 10 seconds back, so the notice needn't
      // be waited for.
      setTimeout(() => show({ silentSince: new Date(Date.now() - 10_000) }), 1000)
    }
  }, [chat])
  return <Chat isRunning messages={messages} sessionId={chat.sessionId} />
}

/** A reply that had no connection, and whose turn waits for it. */
function WaitingForConnection({ error }: Pick<SessionMessage['metadata'], 'error'>) {
  const [chat] = useState(() => {
    const session = createSession(undefined, Date.now() - MINUTE_MS)
    session.user('Hello')
    session.agent([], { error })
    // Fills the cache under the key that the live status of `CHAT_ID` is read from. It happens
    // while the state is first created, before `Chat` renders, so the first drawing already finds
    // the reply held up. The id must be the one that `Chat` passes on.
    const { queryKey } = liveOptions(rpcClient.workspace.agent.live.status)({ input: { id: CHAT_ID } })
    // Message 0 is the greeting and message 1 the empty reply, which has only an error.
    const heldUp = { reply: session.messages[1].id, state: 'offline' as const }
    client.setQueryData(queryKey, { chatId: CHAT_ID, heldUp, sessionActors: [] })
    return session
  })
  return <Chat isRunning={false} messages={transcriptOf(chat.messages)} sessionId={chat.sessionId} />
}

export const LostConnection = () => (
  <WaitingForConnection error={{ kind: 'api-call', classification: 'transient', message: 'fetch failed', shouldRetry: true }} />
)
/**
 * Here the app itself ended the reply when it closed, while `LostConnection` has a request that
 * failed. With the same offline status, both should tell the person the same.
 */
export const ClosedWithoutConnection = () => <WaitingForConnection error={{ kind: 'aborted', message: 'Aborted', reason: 'app' }} />

export function Days() {
  useEffect(() => {
    // Runs in the page, so that days follow the page's time zone, which the test sets. Both times
    // arrive as milliseconds and become dates here.
    window.dayWords = (date, now) => separatorDayLabel(new Date(date), new Date(now))
  }, [])
  return <p>Days</p>
}
