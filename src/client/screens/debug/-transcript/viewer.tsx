/*
 * Plays the frames of a scenario through the chat's own transcript components, beside a timeline
 * and an inspector for single rows. The player owns the current index, and everything else is
 * derived from the frame at that index: the drawn messages, the tasks, the developer notes and the
 * described row. Dates are moved to the present before drawing, while the inspector reads the
 * stored parts as they are. The stage is shared by the player, which sets its speed, and the
 * transcript, which draws with it.
 */
import { useAtomValue } from 'jotai'
import { type MouseEvent, type PointerEvent, useEffect, useEffectEvent, useMemo, useState } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { drawnMessages } from '@tesselwick/workspace/lib/transcript/drawn-messages.ts'
import { lastWrittenAt } from '@tesselwick/workspace/lib/transcript/task-slices.ts'
import { type TurnCache, turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { developerNotes, mayBeNote, type DeveloperNoteBody } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import { X } from 'lucide-react'
import { chatNotesAtom } from '../../../common/base/developer-strip.ts'
import { JumpToLatest, TRANSCRIPT_COLUMN } from '../../../features/chat/chat-screen/around-transcript.tsx'
import { DeveloperNotesLayer } from '../../../features/chat/transcript/developer-notes/developer-notes-layer.tsx'
import {
  MessageScroller,
  MessageScrollerContent,
  MessageScrollerProvider,
  MessageScrollerViewport,
} from '../../../features/chat/transcript/message-scroller/index.ts'
import { type PartLookup, type TranscriptRecords, TranscriptRecordsContext } from '../../../features/chat/transcript/records-context.ts'
import { Stage } from '../../../features/chat/transcript/reveal/stage.ts'
import { Transcript } from '../../../features/chat/transcript/turn/transcript.tsx'
import { useElement } from '../../../kit/hooks/use-element.ts'
import type { Frame, Scenario } from '../-scenarios/frame.ts'
import { DebugHeaderEnd } from '../debug-header.tsx'
import { ARRIVAL_PROFILES, type ArrivalName } from './arrival-profiles.ts'
import { FrameIndexContext } from './debug-page-picture.tsx'
import { describeRow, type RowDescription } from './describe-row.ts'
import { frameTimes } from './frame-times.ts'
import { movedDates } from './moved-dates.ts'
import { Toggle } from './pieces.tsx'
import { PlayerControls } from './player-controls.tsx'
import { ReplaySurroundings } from './replay-surroundings.tsx'
import { taskRecordsAt, taskStartsIn } from './tasks.ts'
import { Timeline } from './timeline.tsx'
import { TranscriptEdgeOverlay, useTranscriptEdge } from './transcript-edge.tsx'
import { usePlayer } from './use-player.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'

/** Plays a scenario's frames like a chat's screen would show them. */
export function Viewer({ scenario }: { scenario: Scenario }) {
  const { frames } = scenario
  // Created once for each viewer. The player's effects depend on it, so a new one at each render
  // would restart them.
  const [stage] = useState(() => new Stage())
  const [arrival, setArrival] = useState<ArrivalName | undefined>('Steady')
  const [rate, setRate] = useState(1)
  const [speed, setSpeed] = useState(4)
  const [hasEdge, setEdge] = useState(false)
  // Without an arrival profile there are no times, and the player moves at `speed` frames a second
  // instead of using `rate`. The result is memoized because the player looks up its place again
  // whenever it gets new times.
  const times = useMemo(() => (arrival ? frameTimes(frames, ARRIVAL_PROFILES[arrival]) : undefined), [arrival, frames])
  const player = usePlayer({ frameCount: frames.length, rate, speed, stage, times })
  usePlaybackKeys(player)
  const { index } = player

  // A held row stays in the inspector while the pointer moves over others, until it is let go or
  // another row is clicked with Alt.
  const [row, setRow] = useState<{ id: string | undefined; isHeld: boolean }>({ id: undefined, isHeld: false })
  const rawParts = useMemo(() => partsOf(frames[index]), [frames, index])
  const [turnCache] = useState((): TurnCache => new Map())
  // Depends on the frame as well as on the row, so the inspector follows a row as it grows during
  // playback. No turns are computed while no row is chosen.
  const described = useMemo(() => {
    const { isAgentRunning, messages } = frames[index]
    return row.id === undefined
      ? undefined
      : describeRow(row.id, turnsOf(drawnMessages(messages), { isRunning: isAgentRunning }, turnCache), rawParts)
  }, [frames, index, rawParts, row.id, turnCache])
  const pointAt = ({ target }: PointerEvent) => {
    const id = rowIdAt(target)
    // Moving to a place without a row keeps the last one, so the inspector doesn't go blank on the
    // way there.
    if (!row.isHeld && id !== undefined && id !== row.id) setRow({ id, isHeld: false })
  }
  // Runs in the capture phase, before the handlers of the row itself. An Alt click on a row stops
  // here, so it doesn't also open or follow something. Other clicks pass through untouched.
  const hold = (event: MouseEvent) => {
    const id = event.altKey ? rowIdAt(event.target) : undefined
    if (id === undefined) return
    event.preventDefault()
    event.stopPropagation()
    setRow({ id, isHeld: true })
  }

  return (
    <div className="@container size-full">
      <DebugHeaderEnd>
        <Toggle isOn={hasEdge} label="Edge" onChange={setEdge} />
      </DebugHeaderEnd>
      <div className="flex size-full min-h-0 flex-col @3xl:flex-row">
        <div className="flex min-h-0 min-w-0 flex-1 flex-col" onClickCapture={hold} onPointerOver={pointAt}>
          <ReplaySurroundings isReal={scenario.chat !== undefined}>
            <FrameIndexContext value={index}>
              <ShownFrame hasEdge={hasEdge} index={index} rawParts={rawParts} scenario={scenario} stage={stage} />
            </FrameIndexContext>
          </ReplaySurroundings>
          <PlayerControls
            arrival={arrival}
            frameCount={frames.length}
            onArrival={setArrival}
            onRate={setRate}
            onSpeed={setSpeed}
            player={player}
            rate={rate}
            speed={speed}
          />
        </div>
        <aside className="flex h-2/5 min-h-0 flex-col border-t border-border @3xl:h-full @3xl:w-80 @3xl:border-t-0 @3xl:border-l">
          <Timeline frames={frames} index={index} onPick={player.goTo} />
          <RowInspector isHeld={row.isHeld} onLeave={() => setRow({ id: undefined, isHeld: false })} row={described} />
        </aside>
      </div>
    </div>
  )
}

/**
 * Searches the messages at each lookup instead of building an index for every frame. Messages
 * without a match add nothing, so an unknown id gives undefined.
 */
const partsOf = ({ messages }: Frame): PartLookup => ({
  get: (id) => messages.flatMap(({ parts }) => parts.find(({ metadata }) => metadata.id === id) ?? []).at(0),
})

type ShownFrameProps = { hasEdge: boolean; index: number; rawParts: PartLookup; scenario: Scenario; stage: Stage }

function ShownFrame({ hasEdge, index, rawParts, scenario, stage }: ShownFrameProps) {
  // A scripted scenario belongs to no stored chat, so its own id serves as the chat id.
  const { chat = scenario.id, frames, tasks } = scenario
  const chatId = chat as ChatId
  const { isAgentRunning, messages } = frames[index]
  const [frame, frameRef] = useElement()
  const { draft, toNow } = useDraft(frames, index)
  // Messages that didn't change keep their identity through `toNow`, so this only starts afresh
  // when the dates need another shift.
  const drawn = useMemo(() => drawnMessages(toNow(messages)), [messages, toNow])
  // Looks at all frames, not just the current one, so the index isn't a dependency.
  // `taskRecordsAt` leaves out the tasks that start later.
  const starts = useMemo(() => taskStartsIn(frames), [frames])
  const hasNotes = useAtomValue(chatNotesAtom)
  const [turnCache] = useState((): TurnCache => new Map())
  const records = useMemo(() => {
    // If no task ever starts, the parts are never read, so collecting them at each frame is
    // skipped.
    const parts = starts.size ? messages.flatMap((message) => message.parts) : []
    const told = taskRecordsAt({ chatId, index, lastIndex: frames.length - 1, parts, scripted: tasks, starts })
    const developerNotes = hasNotes ? notesOfFrame(frames[index], { known: scenario.notes, parts: rawParts, turnCache }) : undefined
    // The tasks get the same shift as the messages, so that their clocks agree. The parts keep
    // their stored dates.
    return { tasks: toNow(told), parts: rawParts, ...(developerNotes && { developerNotes }) }
  }, [chatId, frames, hasNotes, index, messages, rawParts, scenario.notes, starts, tasks, toNow, turnCache])
  // Taken from the last frame, so the id is the same throughout the playback. A scenario without
  // messages has none, and no transcript is drawn.
  const sessionId = frames.at(-1)?.messages.at(-1)?.metadata.sessionId
  return (
    <TranscriptRecordsContext value={records}>
      <div className="@container relative min-h-0 flex-1" ref={frameRef}>
        <MessageScrollerProvider autoScroll={isAgentRunning}>
          <MessageScroller>
            <MessageScrollerViewport className={TRANSCRIPT_COLUMN}>
              <MessageScrollerContent className="py-4">
                {sessionId && (
                  <Transcript
                    chatId={chatId}
                    hasOlder={false}
                    isLoadingOlder={false}
                    isRunning={isAgentRunning}
                    key={draft}
                    messages={drawn}
                    onLoadOlder={loadNothing}
                    sessionId={sessionId}
                    stage={stage}
                  />
                )}
              </MessageScrollerContent>
              {sessionId && hasNotes && <DeveloperNotesLayer chatId={chatId} sessionId={sessionId} />}
            </MessageScrollerViewport>
            <JumpToLatest busy={isAgentRunning} waiting={false} />
          </MessageScroller>
        </MessageScrollerProvider>
        {hasEdge && <MeasuredEdge frame={frame} index={index} />}
      </div>
    </TranscriptRecordsContext>
  )
}

const loadNothing = () => {}

/** How far a clock in the transcript may differ from the chat's own clock. */
const DRIFT_MS = 3000

/**
 * A transcript can only grow, so going back draws another one from the start. Its clocks count up to now, so its dates are moved to the
 * present.
 */
function useDraft(frames: readonly Frame[], index: number) {
  // Holds the shift together with the index that it was chosen for, so that a change of frame can
  // be noticed during render.
  const [shown, setShown] = useState(() => ({ draft: 0, index, ...movingTo(frames[index]) }))
  // Setting state during render makes React render again before it draws the children, so no frame
  // appears with an outdated draft. The condition ends the loop, because the new state holds the
  // current index.
  if (shown.index !== index) {
    const next = movingTo(frames[index])
    // If the next frame was written 2 s later and is shown 1 s later, the shift changes by 1000 ms
    // and the old one stays. Written 10 s later, it changes by 9000 ms and is replaced. Keeping it
    // for small differences spares a redraw of all messages.
    const isOff = Math.abs(next.byMs - shown.byMs) > DRIFT_MS
    // The draft is the transcript's key. Going from frame 12 to 11 raises it and mounts a new
    // transcript, while going from 12 to 20 keeps the one that is there.
    setShown({ ...shown, ...(isOff && next), draft: shown.draft + (index < shown.index ? 1 : 0), index })
  }
  return shown
}

function movingTo({ messages }: Frame) {
  const last = messages.at(-1)
  // The last message is treated as if it had been written just now. An empty frame has no dates to
  // move.
  const byMs = last ? Date.now() - lastWrittenAt(last) : 0
  // Belongs to one shift and is passed to each call of its `toNow`, so an object that several
  // frames share is moved once. Another shift needs an empty map, because these copies hold the
  // old dates.
  const moved = new WeakMap<object, unknown>()
  return { byMs, toNow: <Value,>(value: Value): Value => movedDates(value, byMs, moved) }
}

/**
 * A component of its own, so that measuring only happens while the edge is switched on, and a new
 * measurement redraws just the overlay.
 */
function MeasuredEdge({ frame, index }: { frame: HTMLElement | null; index: number }) {
  const edge = useTranscriptEdge(frame, index)
  return edge && <TranscriptEdgeOverlay edge={edge} />
}

/** These are repeated with every message. Only list changes. */
const STATES = new Set(['data-browserStatus', 'data-project', 'data-viewContext', 'data-workspaceInstructions'])

/** What the agent was told up to a frame. `known` are the parts with such notes, if the chat itself contains their text. */
function notesOfFrame(
  { isAgentRunning, messages }: Frame,
  { known, parts, turnCache }: { known: Scenario['notes']; parts: PartLookup; turnCache: TurnCache },
): TranscriptRecords['developerNotes'] {
  const sessionId = messages.at(-1)?.metadata.sessionId
  if (!sessionId) return undefined
  const turns = turnsOf(drawnMessages(messages), { isRunning: isAgentRunning, sessionId }, turnCache)
  // Here the chat's own ids decide what counts as a note, and the bodies aren't given along.
  // Below, the type of a part decides, and the body is written from its data.
  if (known)
    return { notes: developerNotes(messages, { isNote: ({ metadata }) => known.has(metadata.id), sessionId, turns }), bodies: 'asked' }
  const repeated = repeatedStates(messages.flatMap((message) => message.parts))
  // Repeated parts are recognised by identity, so both calls must get the parts of the same
  // `messages`, not copies.
  const notes = developerNotes(messages, { isNote: (part) => mayBeNote(part) && !repeated.has(part), sessionId, turns })
  return { notes, bodies: { get: (id) => writtenBody(parts.get(id)) } }
}

function repeatedStates(parts: readonly SessionMessagePart[]): ReadonlySet<SessionMessagePart> {
  // The last state of each type, as JSON. For the states A, A, B, A only the second is a
  // repetition, since the last A differs from the B before it.
  const told = new Map<string, string>()
  return new Set(
    parts.filter((part) => {
      if (!STATES.has(part.type) || !('data' in part)) return false
      const state = JSON.stringify(part.data)
      // Must be compared before the new state is stored, or every state would equal itself and be
      // dropped.
      const isRepeated = told.get(part.type) === state
      told.set(part.type, state)
      return isRepeated
    }),
  )
}

/** No model has read a scripted chat, so its notes show their data instead of the text. */
function writtenBody(part: SessionMessagePart | undefined): DeveloperNoteBody | undefined {
  // A request note already has its text, so it is shown as sent. Other parts show their data as
  // JSON and are marked as not sent.
  if (part?.type === 'data-requestNote') return { text: part.data.text, wasSent: true }
  return part && 'data' in part ? { detail: JSON.stringify(part.data, null, 2), wasSent: false } : undefined
}

const ROW = '[data-row-id], [data-transcript-row]'

/** The id of the transcript row that contains an element. */
function rowIdAt(target: EventTarget | null): string | undefined {
  // Rows can lie inside each other, and the closest one wins. The target of an event needn't be an
  // element, in which case there is no row.
  const row = target instanceof Element ? target.closest<HTMLElement>(ROW) : undefined
  // An element with both attributes goes by its `data-row-id`.
  return row?.dataset.rowId ?? row?.dataset.transcriptRow
}

type RowInspectorProps = { isHeld: boolean; onLeave: () => void; row: RowDescription | undefined }

/** Describes the row under the pointer and the data that it was drawn from. */
function RowInspector({ isHeld, onLeave, row }: RowInspectorProps) {
  // There is no row before the first one is pointed at, and also when the current frame doesn't
  // contain the chosen one. Both show the hint.
  return (
    <section aria-label="Row" className="flex h-2/5 min-h-0 flex-col border-t border-border text-xs">
      {row ? (
        <>
          <header className="flex h-8 shrink-0 items-center gap-2 px-3">
            <h2 className="min-w-0 flex-1 truncate font-medium">{row.name}</h2>
            {isHeld && (
              <Button aria-label="Let go of the row" onClick={onLeave} size="icon-sm" type="button" variant="ghost">
                <X size={12} />
              </Button>
            )}
          </header>
          <pre className="min-h-0 flex-1 overflow-auto px-3 pb-3 font-mono text-xs whitespace-pre-wrap select-text wrap-anywhere">
            {JSON.stringify(row.data, null, 2)}
          </pre>
        </>
      ) : (
        <p className="p-3 text-muted-foreground">Point at a row to see what it was drawn from. Click it with Alt held to keep it here.</p>
      )}
    </section>
  )
}

type PlaybackActions = { step: (by: -1 | 1) => void; togglePlaying: () => void }

/** The arrow keys move by one frame, and Space plays or pauses. Only works in the selected tab. */
function usePlaybackKeys({ step, togglePlaying }: PlaybackActions): void {
  const isUp = useIsActiveTab()
  // The player makes new functions at each render. An effect event calls the latest ones, so the
  // listener below can stay attached while frames change.
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, ctrlKey, defaultPrevented, key, metaKey, shiftKey, target } = event
    // Leaves alone the keys that something else has handled, shortcuts with a modifier, and typing
    // in a field.
    if (defaultPrevented || altKey || ctrlKey || metaKey || shiftKey || isTypingTarget(target)) return
    if (key === 'ArrowLeft') step(-1)
    else if (key === 'ArrowRight') step(1)
    else if (key === ' ') togglePlaying()
    else return
    // Reached only for the three keys above, so that Space doesn't also scroll. Other keys keep
    // their usual effect.
    event.preventDefault()
  })
  useEffect(() => {
    // A viewer in a tab that isn't selected has no listener, so one key press can't move several
    // playbacks.
    if (!isUp) return undefined
    const onKeyDown = (event: KeyboardEvent) => press(event)
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [isUp])
}
