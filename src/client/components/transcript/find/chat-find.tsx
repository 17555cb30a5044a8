import { useQuery } from '@tanstack/react-query'
import { useCallback, useEffect, useEffectEvent, useImperativeHandle, useMemo, useRef, useState, type Ref } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { findRanges, liveRange, useFindHighlights } from '../../../lib/find-highlights.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { useMessageScroller } from '../message-scroller/index.ts'
import { drawnTurnIds, firstTurnInView, turnAround } from '../turn/turn-rows.ts'
import { centeringJump, firstInView } from './centering-jump.ts'
import { FindRow } from './find-row.tsx'
import { keptPlace, pickAfterLoad, placeUnloaded, stepFind, type Pick } from './step-find.ts'

const SEARCH_AFTER_MS = 120
/** A loaded turn is drawn within a few frames. One that draws nothing must not keep the search waiting. */
const DRAWN_WITHIN_MS = 1000
/** A turn that is drawn, and whose text has not changed for so long, shows all it has. */
const STILL_MS = 150

const NO_TURNS: never[] = []

export type ChatFindHandle = { focus: () => void; step: (isForward: boolean) => void }

type ChatFindProps = {
  chatId: ChatId
  sessionId: SessionId
  /** The transcript's rows, and the element that scrolls them. */
  content: HTMLElement | null
  viewport: HTMLElement | null
  loadOlderThrough: (messageId: string) => Promise<boolean>
  onClose: () => void
  /** The turns whose folds hold matches, to be opened. */
  onFolds: (turns: ReadonlySet<string>) => void
  /** The turns that have to be drawn: the current match's, and the one that a step is on its way to. */
  onTurns: (turns: readonly string[]) => void
  ref?: Ref<ChatFindHandle>
}

/** Searches a chat from its first word to its last, also where it is not drawn, and walks from match to match. */
export function ChatFind(props: ChatFindProps) {
  const { chatId, content, loadOlderThrough, onClose, onFolds, onTurns, ref, sessionId, viewport } = props
  const field = useRef<HTMLInputElement>(null)
  const { releaseAutoScroll, scrollToMessage } = useMessageScroller()
  const [words, setWords] = useState('')
  const [searched, setSearched] = useState('')
  const [current, setCurrent] = useState<Range>()
  const [currentTurn, setCurrentTurn] = useState<string>()
  /** The turn that a step is on its way to. */
  const [heading, setHeading] = useState<string>()
  const isStepping = heading !== undefined
  const latestWords = useRef('')
  /** A step that is taken as soon as it is known where the matches lie. */
  const owedStep = useRef<{ isForward: boolean }>(undefined)

  useEffect(() => {
    onTurns([currentTurn, heading].filter((turn) => turn !== undefined))
    return () => onTurns(NO_TURNS)
  }, [currentTurn, heading, onTurns])

  // The place is counted anew among the matches of each search, so that the same words stay current while more are written.
  const [active, setActive] = useState(0)
  const ranges = useFindHighlights(content, searched, active)
  const activeNow = keptPlace(ranges, current)
  if (activeNow !== active) setActive(activeNow)

  const counted = useQuery(
    rpcClient.workspace.message.search.queryOptions({
      input: { id: chatId, query: searched, sessionId },
      enabled: searched !== '',
      gcTime: 0,
    }),
  )
  const turns = counted.data ?? NO_TURNS
  const isCounted = words === searched && !(counted.isLoading && !counted.failureCount)
  // Words may stand in a turn's text and not in what it draws, as marks of Markdown do. A step finds that out, and goes on.
  const [empty, setEmpty] = useState<ReadonlySet<string>>(() => new Set())
  const unloadedAround = useCallback(
    (matches: readonly StaticRange[]) => {
      const drawn = content ? drawnTurnIds(content) : new Set()
      const turnsOfDrawn = matches.map(({ startContainer }) => turnAround(startContainer))
      return placeUnloaded(turns, (id) => drawn.has(id) || empty.has(id), turnsOfDrawn)
    },
    [content, empty, turns],
  )
  // Matches are found anew whenever other turns are drawn.
  const unloaded = useMemo(() => unloadedAround(ranges), [ranges, unloadedAround])

  const reveal = (match: Range | undefined) => {
    const jump = match && viewport ? centeringJump(match, viewport) : undefined
    if (!jump) return
    releaseAutoScroll()
    scrollToMessage(jump.messageId, { align: 'start', scrollMargin: jump.margin })
  }
  const show = (place: StaticRange | undefined) => {
    const match = place && liveRange(place)
    setCurrent(match)
    setCurrentTurn(match && turnAround(match.startContainer))
    reveal(match)
  }

  const search = useEffectEvent((query: string) => {
    setSearched(query)
    setEmpty(new Set())
    show(query && content && viewport ? firstInView(findRanges(content, query), viewport) : undefined)
  })
  useEffect(() => {
    latestWords.current = words
    owedStep.current = undefined
    const timer = setTimeout(() => search(words), words ? SEARCH_AFTER_MS : 0)
    return () => clearTimeout(timer)
  }, [words])

  // Folds that hold all the drawn matches open a moment after the search. What is drawn later, the reader has scrolled to.
  const foldsOpenUntil = useRef(0)
  const openFolds = useEffectEvent((folds: string[]) => {
    const drawn = content && drawnTurnIds(content)
    foldsOpenUntil.current = folds.some((id) => drawn?.has(id)) ? performance.now() + DRAWN_WITHIN_MS : 0
    onFolds(new Set(folds))
  })
  const folded = turns.flatMap(({ folded: hidden, id }) => (hidden ? id : [])).join()
  useEffect(() => {
    if (searched) openFolds(folded ? folded.split(',') : [])
  }, [folded, searched])
  const showLate = useEffectEvent(() => viewport && show(firstInView(ranges, viewport)))
  useEffect(() => {
    if (current || isStepping || !ranges.length || performance.now() > foldsOpenUntil.current) return undefined
    const frame = requestAnimationFrame(() => showLate())
    return () => cancelAnimationFrame(frame)
  }, [current, isStepping, ranges])

  const load = async (turn: string, pick: Pick) => {
    if (isStepping || !content) return
    const query = searched
    setHeading(turn)
    try {
      await loadOlderThrough(turn)
      // Other words are searched by now, or none: they have their own matches.
      if (latestWords.current !== query) return
      const landed = await drawnMatch({ content, pick, query, turn })
      if (latestWords.current !== query) return
      if (landed) return show(landed)
      setEmpty((known) => new Set(known).add(turn))
      owedStep.current = { isForward: pick === 'first' }
    } catch {
      // The page could not be read. The person stays where they are, and can step again.
    } finally {
      setHeading(undefined)
    }
  }
  const step = (isForward: boolean) => {
    owedStep.current = isCounted ? undefined : { isForward }
    if (!isCounted) return
    // Since the last search, turns may have left the view, and the end of a growing reply may have been drawn anew.
    const isOld = content !== null && ranges.some(({ startContainer }) => !startContainer.isConnected)
    const matches = isOld ? findRanges(content, searched) : ranges
    const next = stepFind({
      active: isOld && current?.startContainer.isConnected ? keptPlace(matches, current) : activeNow,
      drawn: matches.length,
      forward: isForward,
      unloaded: isOld ? unloadedAround(matches) : unloaded,
    })
    if (next.kind === 'drawn') show(matches[next.index])
    else if (next.kind === 'load') void load(next.turn.id, next.pick)
  }
  const takeOwedStep = useEffectEvent(() => owedStep.current && step(owedStep.current.isForward))
  useEffect(() => {
    if (isCounted && !isStepping) takeOwedStep()
  }, [isCounted, isStepping])
  useImperativeHandle(ref, () => ({
    focus: () => {
      field.current?.focus()
      field.current?.select()
    },
    step,
  }))
  useEffect(() => field.current?.focus(), [])

  const close = () => {
    // What the reader stands in stays open, also in the moment before the first match of an opened fold is shown.
    const match = current ?? ranges.at(activeNow)
    const fold = match?.startContainer.parentElement?.closest<HTMLElement>('[data-transcript-row^="worked:"]')
    onFolds(new Set(fold ? [fold.dataset.transcriptRow?.slice('worked:'.length) ?? ''] : []))
    latestWords.current = ''
    onClose()
  }
  const total = countOf(unloaded) + ranges.length
  const above = countOf(unloaded.filter(({ after }) => after <= activeNow))
  const found = !searched
    ? ''
    : !total
      ? 'No matches'
      : ranges.length
        ? `${above + activeNow + 1} of ${total}`
        : `${total} ${whereAway(unloaded, viewport)}`
  return (
    <FindRow
      found={found}
      hasMatches={total > 0}
      isStepping={isStepping}
      onClose={close}
      onStep={step}
      onWords={setWords}
      ref={field}
      words={words}
    />
  )
}

const countOf = (turns: readonly { folded: number; shown: number }[]) =>
  turns.reduce((count, { folded, shown }) => count + folded + shown, 0)

/** Where matches lie of which none is drawn. */
function whereAway(unloaded: readonly { id: string }[], viewport: HTMLElement | null): string {
  const here = viewport && firstTurnInView(viewport)
  const above = unloaded.filter(({ id }) => !here || id < here).length
  return above === unloaded.length ? 'further up' : above ? 'elsewhere' : 'further down'
}

type Wanted = { content: HTMLElement; pick: Pick; query: string; turn: string }

/** The match that a turn was asked for, as soon as it is drawn; after a while, none. */
async function drawnMatch({ content, pick, query, turn }: Wanted): Promise<StaticRange | undefined> {
  const until = performance.now() + DRAWN_WITHIN_MS
  let still = { length: 0, since: 0 }
  for (;;) {
    const now = performance.now()
    const isDrawn = drawnTurnIds(content).has(turn)
    const { length } = content.textContent
    if (!isDrawn || length !== still.length) still = { length, since: now }
    const ranges = isDrawn ? findRanges(content, query) : []
    const own = ranges.filter(({ startContainer }) => turnAround(startContainer) === turn)
    // A fold that holds it takes a moment to open.
    if (own.length || now > Math.min(until, still.since + STILL_MS)) return pickAfterLoad(own, pick)
    await new Promise((resolve) => requestAnimationFrame(resolve))
  }
}
