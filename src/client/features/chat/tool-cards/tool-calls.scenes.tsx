/*
 * Renders tool cards, activity rows and working marks from fixed sample data, so that a test can
 * open them, click them and look at the result. Window supplies the providers and the column
 * width; Marks and the two extra sections in Commands render without it. For a sample call, callIn
 * gives a part, which ToolCallBody draws, and a step, which StepRow draws. Clicks leave their
 * traces outside React, in the document's title or on window, where a test can read or trigger
 * them.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useMemo, useState, type ComponentProps, type ReactNode } from 'react'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { ReasoningPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { thoughtStep } from '@tesselwick/workspace/lib/transcript/step-part.ts'
import { createSession, thought } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { provideAppFilesBase } from '../../../../shared/app-files.ts'
import { Calls, callIn, parts, SAMPLE_SERVICES } from '../../../screens/debug/components/tool-calls/calls.tsx'
import { SAMPLES } from '../../../screens/debug/components/tool-calls/samples.ts'
import type { CallState } from '../../../screens/debug/components/tool-calls/tool-calls-states.ts'
import { HostPathsContext } from '../../../common/files/use-host-paths.ts'
import { FoldedActivityView, RollingText, RowLine, RowThread, StepRow } from '../transcript/activity-row/index.ts'
import { TranscriptScrollContext } from '../../../kit/tools/transcript-scroll.ts'
import { ToolCallBody } from './tool-call-body.tsx'
import { ToolCardSection } from './tool-card/tool-card-section.tsx'
import { CopyButton, ToolCard } from './tool-card/tool-card.tsx'
import { TranscriptServicesContext, type TranscriptServices } from '../../../common/chats/contexts.ts'
import { WorkingMark } from '../transcript/working-mark/working-mark.tsx'
import { TooltipProvider } from '../../../kit/ui/tooltip.tsx'
import { Toaster } from '../../../kit/ui/toast/index.ts'

/**
 * Shared by the module. Work uses it to build an agent message around a thought, because
 * thoughtStep takes a message part and not plain text.
 */
const session = createSession()

/**
 * The sample services with two replaced by versions that a test can control or observe. The spread
 * comes first, so these two win.
 */
const services: TranscriptServices = {
  ...SAMPLE_SERVICES,
  // Stays pending until something calls window.giveUpStopping(), then rejects. That holds the
  // state of waiting for as long as a test needs it, and it never ends in success.
  stopProcess: async () => {
    // Each call puts its own resolver on window. A second call before the first has ended replaces
    // that resolver, and the first then stays pending.
    await new Promise((resolve) => Object.assign(window, { giveUpStopping: resolve }))
    throw new Error('It does not answer')
  },
  // The title shows which prompt was passed on, without a real chat to send it to.
  onRetry: (prompt) => (document.title = prompt),
}

/**
 * Services come from the module's constant, so their identity is the same at each render and the
 * context's consumers aren't rendered again because of it.
 */
const Window = ({ children }: { children: ReactNode }) => {
  // The initializer runs once per mounted Window. A client created directly in the body would be
  // replaced at each render, and its cache with it.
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

/** Every tool in one state, like on the debug page of tool calls. */
const CallsScene = ({ state, tools = Object.values(TOOL_NAMES) }: Partial<ComponentProps<typeof Calls>> & { state: CallState }) => (
  <Window>
    <Calls state={state} tools={tools} />
  </Window>
)

export const Streaming = () => <CallsScene state="streaming" />
export const Running = () => <CallsScene state="running" />
export const Done = () => <CallsScene state="done" />
export const Failed = () => <CallsScene state="failed" />
export const Stopped = () => <CallsScene state="stopped" />

/**
 * Limits the scene to one tool, where CallsScene would otherwise take all of TOOL_NAMES.
 */
const COMMANDS = ['bash'] as const
/**
 * Thirty rows, "Offer 1" to "Offer 30", are far taller than the 100 px given below plus the 48 px
 * that a section tolerates, so both sections start folded.
 */
const OFFERS = Array.from({ length: 30 }, (_, index) => `Offer ${index + 1}`)
/**
 * The two sections differ only in which end they keep visible: the first shows the start of the
 * list, the second its end. Their buttons can take focus, so tabbing to a hidden one unfolds the
 * section. The context's function sets the title to "released", which shows that automatic
 * scrolling was let go.
 */
export const Commands = () => (
  <TranscriptScrollContext value={() => (document.title = 'released')}>
    <CallsScene state="done" tools={COMMANDS} />
    {[false, true].map((showsEnd) => (
      <ToolCardSection collapsedHeight={100} key={`${showsEnd}`} showsEnd={showsEnd}>
        {OFFERS.map((offer) => (
          <button className="block" key={offer} type="button">
            {offer}
          </button>
        ))}
      </ToolCardSection>
    ))}
  </TranscriptScrollContext>
)

/** Two marks. The second one is drawn when the test asks for it. */
export function Marks() {
  // Each click adds one mark. Keys are indexes and marks are only appended, so those already drawn
  // stay mounted and keep running while a new one starts beside them.
  const [count, setCount] = useState(1)
  return (
    <button onClick={() => setCount(count + 1)} type="button">
      {Array.from({ length: count }, (_, index) => (
        <WorkingMark key={index} />
      ))}
    </button>
  )
}

/** A picture that hasn't started, one that is being generated, and a finished one. */
export function Images() {
  // State serves here only to run the call once, during the first render. An effect would run
  // after the cards below had already rendered without the base.
  useState(() => provideAppFilesBase('https://files.test'))
  // The path has no extension here, while the finished image below is "poster.png".
  const input = {
    explanation: 'Draw the poster',
    prompt: 'A youth choir on the steps of a castle, in the light of the evening',
    filePath: 'poster',
    parameters: { outputFormat: 'png', quality: 'high' },
    sourceImages: ['sketch.png'],
  }
  // The relative path must match a key of the HostPathsContext result below, which gives the place
  // on disk.
  const image = { filePath: 'poster.png', modifiedAt: 1, sizeBytes: 1 }
  // All three cards get this same input and output. What tells them apart is the state passed to
  // callIn and, for the second, the preliminary flag on a part that is otherwise done.
  const output = {
    state: 'success',
    images: [image],
    sourceImages: [],
    appliedParameters: { quality: 'high' },
    modelId: 'i',
    provider: { id: 'p', type: 'openai' },
  }
  return (
    <Window>
      <HostPathsContext value={async () => ({ 'poster.png': '/home/maren/poster.png', 'sketch.png': '/home/maren/sketch.png' })}>
        <ToolCallBody chatId="chat" part={callIn('running', 'generate_image', { input, output }).part} />
        <ToolCallBody chatId="chat" part={{ ...callIn('done', 'generate_image', { input, output }).part, preliminary: true }} />
        <ToolCallBody chatId="chat" part={callIn('done', 'generate_image', { input, output }).part} />
      </HostPathsContext>
    </Window>
  )
}

/**
 * The copied text, "39", is shorter than the sentence on the card, so a test can tell that the
 * button copies its own text and not the card's content.
 */
export const CardCopy = () => (
  <Window>
    <ToolCard>
      <CopyButton text="39" />
      39 have signed up
    </ToolCard>
  </Window>
)

/** A piece of work like in a turn, folded and still running. */
export function Work() {
  // Counts clicks on Next and is never reset. The remainder by 3 picks the words, and the full
  // count is the roll key: after three clicks the first words return under key "3", so they still
  // count as new.
  const [detail, setDetail] = useState(0)
  // Built once, so that Next changes only the live line and the steps keep their identity. The
  // thought is left out if thoughtStep returns nothing for it.
  const steps = useMemo(() => {
    const read = callIn('done', 'read_file', SAMPLES.read_file[0]).step
    const searched = {
      ...callIn('done', 'web_search', SAMPLES.web_search[0]).step,
      sites: ['a.example', 'b.example', 'c.example', 'd.example', 'e.example', 'f.example'],
    }
    const blocked = callIn('done', 'ask_permission', SAMPLES.ask_permission[0]).step
    const mused = thoughtStep(
      session.agent([thought('The 35-seat coach no longer fits. A larger one may cost less for each of them.')]).parts[0] as ReasoningPart,
    )
    // Keeps the whole call, not just its step, because its part is needed too.
    const counted = callIn('done', 'bash', SAMPLES.bash[0])
    // Registered under the step's id while rendering, and so before the row that opens by itself
    // is drawn.
    parts.set(counted.step.metadata.id, counted.part)
    return { closed: [read, searched, blocked, ...(mused ? [mused] : [])], counted: counted.step }
  }, [])
  // Takes the first two closed steps, the file read and the search. The count is fixed sample data
  // and isn't derived from them; it reads "4 offers read". The memo keeps the row's identity, so
  // the memoized FoldedActivityView skips the renders that Next causes.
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
