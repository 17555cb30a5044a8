/*
 * Renders tool calls, pictures, marks and activity rows from invented data, with an exported
 * component for each scene. SAMPLES holds inputs and outputs by tool, and callIn turns a sample
 * and a state into a stored part and its step. Calls files each part under its step's id in the
 * parts map of the module; StepRead in services looks it up there, so a part has to be filed
 * before its row reads it. Window puts the shared contexts around a scene. Some callbacks in
 * services leave their trace in the document title, where it can be read from outside the
 * components.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useMemo, useState, type ReactNode } from 'react'
import { TOOL_NAMES, type ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { ReasoningPart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { thoughtStep, toolStep } from '@tesselwick/workspace/lib/transcript/step-part.ts'
import { call, createSession, thought } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import type { TurnStep } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { provideAppFilesBase } from '../../../shared/app-files.ts'
import { HostPathsContext } from '../../hooks/use-host-paths.ts'
import { FoldedActivityView, RollingText, RowLine, RowThread, StepRow } from '../transcript/activity-row/index.ts'
import { TranscriptScrollContext } from '../document-viewers/code/transcript-scroll.ts'
import { ToolCallBody } from './tool-call-body.tsx'
import { CopyButton, ToolCard } from './tool-card/tool-card.tsx'
import { Button } from '../ui/button.tsx'
import { TranscriptServicesContext, type TranscriptServices } from '../transcript/contexts.ts'
import { WorkingMark } from '../transcript/working-mark/working-mark.tsx'
import { TooltipProvider } from '../ui/tooltip.tsx'
import { Toaster } from '../ui/toast/index.ts'

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const provider = { id: 'p', type: 'openai', displayName: 'OpenAI' }
/**
 * Five lines, counting the two empty ones: the read_file sample gives this number as totalLines,
 * so a longer letter needs a new number there. The write_file sample uses the same text.
 */
const LETTER = `# Letter to the parents\n\nDear parents,\n\nfrom 22 to 25 April the youth choir travels to Ghent. We leave on Thursday at 7:30.\n`
/**
 * The counts in the "@@" line have to fit the lines below it. Three unchanged lines and one
 * removed make the 4 of the old side; the same three and two added make the 5 of the new side.
 */
const DIFF = [
  'Index: budget.csv',
  '='.repeat(67),
  '--- budget.csv',
  '+++ budget.csv',
  '@@ -1,4 +1,5 @@',
  ' item,each,all',
  '-Coach,96.50,3281',
  '+Coach with 49 seats,82.50,3218',
  '+Driver’s night,4.10,160',
  ' Hostel,114.00,3876',
  ' Entry,17.25,587',
].join('\n')

/**
 * The output is unknown and the input is a loose record, so the compiler does not check a sample
 * against the schema of its tool.
 */
type Sample = { input: Record<string, unknown>; output: unknown }
/**
 * The Record type asks for an entry for every tool name, so a new tool does not compile until it
 * has one here. Order counts twice: Work takes the first sample of four tools by index, and the
 * last field of an input is the one that callIn cuts short while it streams. The third bash sample
 * has the processId "preview", which ties it to the running process in services.
 */
const SAMPLES: Record<ToolName, Sample[]> = {
  bash: [
    {
      input: { explanation: 'Count who has signed up', command: 'grep -c "yes" "Sign-up list.csv"' },
      output: { command: '', commands: ['grep'], exitCode: 0, output: '39\n', durationMs: 40 },
    },
    {
      input: {
        explanation: 'Look for the old lists',
        command: `find ~/Documents -name "*.csv" -newer "Sign-up list.csv" -size +10k | sort | head -n 40\nwc -l *.csv`,
      },
      output: {
        command: '',
        commands: ['find'],
        exitCode: 2,
        output: Array.from(
          { length: 40 },
          (_, line) => `/home/maren/Documents/Choir/Lists/${2000 + line}/Sign-up list of the choir, spring and autumn.csv`,
        ).join('\n'),
        durationMs: 40,
      },
    },
    {
      input: { explanation: 'Show the page while it is written', command: 'npm run preview -- --port 4100 &' },
      output: { command: '', commands: [], output: 'Serving on port 4100', durationMs: 40, processId: 'preview', backgrounded: true },
    },
  ],
  read_file: [
    {
      input: { explanation: 'Read the coach company’s offer', filePath: '/home/maren/Documents/Choir/Coach offer.md' },
      output: {
        state: 'text',
        filePath: '/home/maren/Documents/Choir/Coach offer.md',
        modifiedAt: 1,
        content: LETTER,
        firstLine: 1,
        totalLines: 5,
      },
    },
    {
      input: { filePath: 'Pictures/Stage.png' },
      output: {
        state: 'image',
        filePath: 'Pictures/Stage.png',
        modifiedAt: 1,
        mimeType: 'image/png',
        base64Data: PICTURE,
        width: 1600,
        height: 960,
        viewWidth: 400,
        viewHeight: 240,
      },
    },
    {
      input: { filePath: 'Sheet music' },
      output: { state: 'folder', filePath: 'Sheet music', modifiedAt: 1, entries: ['Autumn/', 'Kyrie.pdf', 'Spring/'], totalEntries: 3 },
    },
    { input: { filePath: 'Notes/May.md' }, output: { state: 'does-not-exist', filePath: 'Notes/May.md' } },
  ],
  write_file: [
    {
      input: { explanation: 'Write the letter', filePath: 'Tour 2027/Letter to parents.md', content: LETTER },
      output: { content: LETTER, filePath: 'Tour 2027/Letter to parents.md', isNewFile: true, modifiedAt: Date.UTC(2026, 4, 4, 9, 38) },
    },
  ],
  edit_file: [
    {
      input: {
        explanation: 'Put the larger coach into the budget',
        filePath: 'Tour 2027/budget.csv',
        oldString: 'Coach',
        newString: 'Coach with 49 seats,82.50,3218',
      },
      output: { filePath: 'Tour 2027/budget.csv', diff: DIFF, modifiedAt: Date.UTC(2026, 4, 4, 9, 41) },
    },
  ],
  web_search: [
    {
      input: { explanation: 'Look for coaches in Ghent', query: 'coach hire Ghent 49 seats' },
      output: {
        state: 'success',
        results: {
          kind: 'excerpts',
          sources: [
            {
              url: 'https://www.example.org/coaches/49',
              title: 'Coaches with 49 seats',
              text: 'From **€ 82.50** a person for four days, with the driver’s night.',
            },
            {
              url: 'https://travel.example.com/ghent?groups=1',
              text: 'Groups of more than 35 travel by two coaches, or by one of the larger kind.',
            },
          ],
        },
      },
    },
    {
      input: { query: 'opening hours of the castle' },
      output: {
        state: 'success',
        results: {
          kind: 'summary',
          modelId: 'gpt-5-mini',
          provider,
          sources: [{ title: 'The castle', url: 'https://castle.example.org/' }],
          text: 'It opens at **10:00** and closes at 18:00, on Mondays too.',
          usage: {},
        },
      },
    },
    {
      input: { query: 'coach hire' },
      output: { state: 'failure', errorType: 'no-search-backend', errorMessage: 'No provider that can search the web is connected.' },
    },
  ],
  web_fetch: [
    {
      input: { explanation: 'Read the hostel’s prices', url: 'https://www.example.org/hostel/prices' },
      output: {
        state: 'success',
        url: 'https://www.example.org/hostel/prices',
        title: 'Hostel Uppelink: prices',
        contentType: 'text/html',
        format: 'markdown',
        text: '## Groups\n\n- 3 nights: € 114\n- Breakfast: included\n',
        truncated: false,
      },
    },
  ],
  ask_permission: [
    {
      input: { kind: 'app', target: 'Mail', reason: 'To send the letter' },
      output: { state: 'refused', message: 'no', inSettings: true, why: 'You turned off Mail in Settings.' },
    },
  ],
  connect_app: [
    {
      input: { slugs: ['calendar', 'drive', 'notes', 'shop'], reason: 'To put the rehearsals into your calendar.' },
      output: {
        results: [
          { state: 'asked', slug: 'calendar', name: 'Calendar', kind: 'sign-in' },
          { state: 'asked', slug: 'drive', name: 'Drive', kind: 'web' },
          { state: 'asked', slug: 'notes', name: 'Notes', kind: 'key' },
          { state: 'asked', slug: 'shop', name: 'Shop', kind: 'sign-in' },
        ],
      },
    },
  ],
  load_skill: [
    {
      input: { name: 'spreadsheets' },
      output: {
        state: 'success',
        name: 's',
        skillName: 'spreadsheets',
        origin: 'tesselwick',
        content: '---\nname: spreadsheets\ndescription: Reads and writes spreadsheets, with their formulas.\n---\n',
        contentTruncated: false,
        files: [],
        truncated: false,
        skillDir: '/',
      },
    },
  ],
  choose: [
    {
      input: {
        questions: [
          { question: 'Which coach shall I book?', header: 'Coach', choices: [{ label: '49 seats' }, { label: 'Two small ones' }] },
        ],
      },
      output: { asked: true, answer: { replies: [{ picked: ['49 seats'] }] } },
    },
  ],
  offer_feedback: [
    {
      input: { title: 'The hostel’s form lost what was typed', writeup: 'The person filled in 39 names, and the page came back empty.' },
      output: { offered: false, reason: 'off' },
    },
  ],
  generate_image: [
    {
      input: {
        explanation: 'Draw the poster',
        prompt: 'A youth choir on the steps of a castle, in the light of the evening',
        filePath: 'poster',
      },
      output: { state: 'failure', errorType: 'no-image-model', errorMessage: 'No provider that can make images is connected.' },
    },
  ],
  unavailable: [{ input: { tool: 'draw_map', from: 'Ghent' }, output: {} }],
}

/**
 * Shared by the whole module: callIn makes its messages with it, and so does Work for its thought.
 */
const session = createSession()
/**
 * The scenes' own names. The table in callIn translates them into the states and fields of a part.
 */
type State = 'streaming' | 'running' | 'done' | 'failed' | 'stopped'

/** A stored call in one of its states, with its step as readers of the chat get it. */
function callIn(state: State, tool: ToolName, { input, output }: Sample): { part: ToolPart; step: TurnStep } {
  const words = Object.entries(input)
  // An input as it looks halfway through streaming: earlier fields are complete and the last one,
  // if it is a string, is cut to half its length. slice drops the fraction, so "Sheet music" with
  // 11 characters is cut at 5.5 and gives "Sheet". A last field of another type, such as the
  // questions of choose, stays whole.
  const half = Object.fromEntries(
    words.map(([field, value], index) => [
      field,
      index === words.length - 1 && typeof value === 'string' ? value.slice(0, value.length / 2) : value,
    ]),
  )
  // Fourteen seconds back, so that a running call already has some time behind it. Only the
  // running state uses it.
  const startedAt = new Date(Date.now() - 14_000)
  // What each state lays over the call. Only "done" lets the output of the sample through, and it
  // names no state, so the one that call gives it stands. "failed" and "stopped" share a state and
  // differ in nothing but errorText, so a card can tell them apart only by that text.
  const more: Record<State, Partial<ToolPart>> = {
    streaming: { state: 'input-streaming', input: half, output: undefined },
    running: { state: 'input-available', output: undefined },
    done: { output },
    failed: { state: 'output-error', output: undefined, errorText: "Error: EACCES: permission denied, open '/etc/shadow'" },
    stopped: { state: 'output-error', output: undefined, errorText: 'This action was stopped by you.' },
  }
  // A message with this one call in it, which is why the first part below is the call.
  const message = session.agent([call(tool, input, more[state])])
  const part = message.parts[0] as ToolPart
  // Set before toolStep runs, so that the step is made from a part that already knows when it
  // began.
  if (state === 'running') part.metadata.startedAt = startedAt
  return { part, step: toolStep(part, message.parts) }
}

/**
 * Parts by the id of their step. Calls and Work write to it while they render, and StepRead reads
 * from it.
 */
const parts = new Map<string, ToolPart | ReasoningPart>()
/**
 * The process "preview" carries no sessionId, so useRunningBackgroundProcess accepts it for a call
 * of any session. Its start is counted from when the module loads, 64 seconds back, and not from
 * when a scene is drawn.
 */
const services: TranscriptServices = {
  // Answers at once from the map. A step whose part was never filed hands undefined to its
  // children, as most of the steps in Work would.
  StepRead: ({ children, step }) => children(parts.get(step.metadata.id)),
  runningProcesses: [{ id: 'preview', startedAt: Date.now() - 64_000 }],
  // Stays pending until someone calls window.giveUpStopping(), so the time of waiting can be
  // looked at for as long as needed. A further call puts its own resolve there in place of the one
  // before.
  stopProcess: async () => {
    await new Promise((resolve) => Object.assign(window, { giveUpStopping: resolve }))
    // Once released it rejects, so stopping a process in these scenes ends in failure and never in
    // success.
    throw new Error('It does not answer')
  },
  // Reports the login as done at once, without opening anything.
  openLogin: (onDone) => onDone(),
  openPermissions() {},
  // The title takes the prompt, which shows from outside that a retry was asked for and with which
  // words.
  onRetry: (prompt) => (document.title = prompt),
  // A button without an act. The slugs in apps below are those that the connect_app sample asks
  // for: one connected, one failed, and two that need a sign-in. Of these two, only "shop" is also
  // in signInsWaiting, which is all that sets it apart from "calendar" there.
  ConnectApp: ({ slug }) => <Button size="sm">Sign in to {slug}</Button>,
  skipApp() {},
  apps: [
    { slug: 'calendar', status: 'needs-sign-in' },
    { slug: 'drive', status: 'connected', connection: { account: 'maren@example.org' } },
    { slug: 'notes', status: 'failed', connection: { ended: 'refused' } },
    { slug: 'shop', status: 'needs-sign-in' },
  ],
  signInsWaiting: new Set(['shop']),
}

/**
 * The toaster stands beside the content, so that a message raised by a card, such as a failed
 * copy, has a place to appear.
 */
const Window = ({ children }: { children: ReactNode }) => {
  // Made in the initializer, so each mounted scene keeps one client with its cache through later
  // renders and shares it with no other scene.
  const [client] = useState(() => new QueryClient())
  return (
    <QueryClientProvider client={client}>
      <TooltipProvider>
        <TranscriptServicesContext value={services}>
          <div className="min-h-screen bg-background px-6 py-5">
            <div className="mx-auto max-w-(--transcript-column)">{children}</div>
          </div>
        </TranscriptServicesContext>
        <Toaster />
      </TooltipProvider>
    </QueryClientProvider>
  )
}

function Calls({ state, tools = Object.values(TOOL_NAMES) }: { state: State; tools?: readonly ToolName[] }) {
  // Building the steps also files their parts, a side effect that has to happen during this render
  // and not in an effect after it: the rows below are drawn in the same pass and may ask StepRead
  // for their part straight away.
  const steps = useMemo(
    () =>
      tools.flatMap((tool) =>
        SAMPLES[tool].map((sample) => {
          const { part, step } = callIn(state, tool, sample)
          parts.set(step.metadata.id, part)
          return step
        }),
      ),
    [state, tools],
  )
  // Every row but the last goes on to the next. With the three bash samples, the rows at 0 and 1
  // do and the row at 2 ends the thread.
  return (
    <Window>
      <RowThread>
        {steps.map((step, index) => (
          <StepRow chatId="chat" goesOn={index < steps.length - 1} key={step.metadata.id} opensByItself step={step} />
        ))}
      </RowThread>
    </Window>
  )
}

export const Streaming = () => <Calls state="streaming" />
export const Running = () => <Calls state="running" />
/**
 * The one scene of the five in which the outputs of SAMPLES are seen; the other states replace
 * them with undefined.
 */
export const Done = () => <Calls state="done" />
export const Failed = () => <Calls state="failed" />
export const Stopped = () => <Calls state="stopped" />

/**
 * Kept outside the component so that it is the same array on every render, and the memo in Calls,
 * which depends on it, holds. "as const" keeps the type at 'bash'; a plain string[] would not be
 * accepted as tools.
 */
const COMMANDS = ['bash'] as const
/**
 * The function given to the scroll context writes "released" into the title when it is called, so
 * the call can be noticed from outside.
 */
export const Commands = () => (
  <TranscriptScrollContext value={() => (document.title = 'released')}>
    <Calls state="done" tools={COMMANDS} />
  </TranscriptScrollContext>
)

/** Two marks, the second drawn when it is asked for. */
export function Marks() {
  // A click adds a mark at the end. Those already there keep their index as key, so they stay
  // mounted while the new one starts later.
  const [count, setCount] = useState(1)
  return (
    <button onClick={() => setCount(count + 1)} type="button">
      {Array.from({ length: count }, (_, index) => (
        <WorkingMark key={index} />
      ))}
    </button>
  )
}

/** A picture that is waited for, one that takes form, and one that is there. */
export function Images() {
  // State is used here only for its initializer, which runs once per mount and before the cards
  // below render. An effect would run after they had already worked out the addresses of their
  // pictures.
  useState(() => provideAppFilesBase('https://files.test'))
  const input = {
    explanation: 'Draw the poster',
    prompt: 'A youth choir on the steps of a castle, in the light of the evening',
    filePath: 'poster',
    parameters: { outputFormat: 'png', quality: 'high' },
  }
  // This filePath has to be a key of what HostPathsContext answers below: useChatImagePlace looks
  // the picture up by it, and without a match the address stays empty.
  const image = { filePath: 'poster.png', modifiedAt: 1, sizeBytes: 1 }
  const output = {
    state: 'success',
    images: [image],
    sourceImages: [],
    appliedParameters: { quality: 'high' },
    modelId: 'i',
    provider: { id: 'p', type: 'openai' },
  }
  // All three cards come from the same input and output. The first loses its output through the
  // running state. The second is a finished call with preliminary laid over it, which callIn has
  // no state for. They are drawn without a StepRow, so no part needs to be filed.
  return (
    <Window>
      <HostPathsContext value={async () => ({ 'poster.png': '/home/maren/poster.png' })}>
        <ToolCallBody chatId="chat" part={callIn('running', 'generate_image', { input, output }).part} />
        <ToolCallBody chatId="chat" part={{ ...callIn('done', 'generate_image', { input, output }).part, preliminary: true }} />
        <ToolCallBody chatId="chat" part={callIn('done', 'generate_image', { input, output }).part} />
      </HostPathsContext>
    </Window>
  )
}

/**
 * The text to copy is shorter than the text beside it, so what lands on the clipboard plainly
 * comes from the button's own prop.
 */
export const CardCopy = () => (
  <Window>
    <ToolCard>
      <CopyButton text="39" />
      39 have signed up
    </ToolCard>
  </Window>
)

/** A piece of work as a turn shows it, closed and going on. */
export function Work() {
  // Grows without end. The words are picked by the remainder of 3, while rollKey takes the number
  // itself: at 3 the first words return under the new key "3".
  const [detail, setDetail] = useState(0)
  // Built once per mount. Each callIn makes a new message, so without the memo every press of
  // "Next" would give the rows other steps.
  const steps = useMemo(() => {
    const read = callIn('done', 'read_file', SAMPLES.read_file[0]).step
    const searched = {
      ...callIn('done', 'web_search', SAMPLES.web_search[0]).step,
      sites: ['a.example', 'b.example', 'c.example', 'd.example', 'e.example', 'f.example'],
    }
    const blocked = callIn('done', 'ask_permission', SAMPLES.ask_permission[0]).step
    // thoughtStep can come back with nothing, so the thought is spread into the closed steps only
    // if there is one.
    const mused = thoughtStep(
      session.agent([thought('The 35-seat coach no longer fits. A larger one may cost less for each of them.')]).parts[0] as ReasoningPart,
    )
    const counted = callIn('done', 'bash', SAMPLES.bash[0])
    // This is the one row here that opens by itself, so its part must be on file. The closed steps
    // leave theirs out.
    parts.set(counted.step.metadata.id, counted.part)
    return { closed: [read, searched, blocked, ...(mused ? [mused] : [])], counted: counted.step }
  }, [])
  // Holds the first two closed steps, the reading and the search. The count of 4 is a fixed label
  // and is not worked out from them. Tied to steps, the object stays the same while detail
  // changes.
  const folded = useMemo(
    () => ({
      kind: 'activity' as const,
      id: 'folded',
      title: 'Compare the coaches',
      steps: steps.closed.slice(0, 2),
      apps: [],
      sites: [],
      counts: [{ count: 4, label: 'offers read' }],
    }),
    [steps],
  )
  return (
    <Window>
      <FoldedActivityView chatId="chat" row={folded} />
      <div className="h-4" />
      <RowThread>
        {steps.closed.map((step) => (
          <StepRow goesOn key={step.metadata.id} step={step} />
        ))}
        <StepRow goesOn opensByItself step={steps.counted} />
        <RowLine
          goesOn
          detail={
            <RollingText rollKey={`${detail}`}>
              {['Comparing the 35-seat and the 49-seat coach · 0:14', 'Reading the second offer · 0:15', 'Adding up · 0:16'][detail % 3]}
            </RollingText>
          }
          isLive
          label="Work out the price for 39"
          mark={<WorkingMark />}
        />
        <RowLine detail="Waiting for your answer" isLive label="Look up how long the pieces are" mark={<WorkingMark isResting />} />
      </RowThread>
      <button onClick={() => setDetail(detail + 1)} type="button">
        Next
      </button>
    </Window>
  )
}
