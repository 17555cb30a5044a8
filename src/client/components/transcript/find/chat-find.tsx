import { useQuery } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useImperativeHandle, useMemo, useRef, useState, type Ref } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { findRanges, useFindHighlights } from '../../../lib/find-highlights.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { useMessageScroller } from '../message-scroller/index.ts'
import { drawnTurnIds, firstTurnInView, turnAround } from '../turn/turn-rows.ts'
import { centeringJump, firstInView } from './centering-jump.ts'
import { FindRow } from './find-row.tsx'
import { keptPlace, pickAfterLoad, placeUnloaded, stepFind, type Pick } from './step-find.ts'

const SEARCH_AFTER_MS = 120
/** A loaded turn is drawn within a few frames. One that draws nothing must not keep the search waiting. */
const DRAWN_WITHIN_MS = 1000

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
  /** The turn that has to be drawn: the current match's, or the one that a step is on its way to. */
  onTurn: (turn: string | undefined) => void
  ref?: Ref<ChatFindHandle>
}

/** Searches a chat from its first word to its last, also where it is not drawn, and walks from match to match. */
export function ChatFind(props: ChatFindProps) {
  const { chatId, content, loadOlderThrough, onClose, onFolds, onTurn, ref, sessionId, viewport } = props
  const field = useRef<HTMLInputElement>(null)
  const { releaseAutoScroll, scrollToMessage } = useMessageScroller()
  const [words, setWords] = useState('')
  const [searched, setSearched] = useState('')
  const [current, setCurrent] = useState<Range>()
  const [isStepping, setStepping] = useState(false)
  const latestWords = useRef('')

  // The place is counted anew among the matches of each search, so that the same words stay current while more are written.
  const [active, setActive] = useState(0)
  const ranges = useFindHighlights(content, searched, active)
  const activeNow = keptPlace(ranges, current)
  if (activeNow !== active) setActive(activeNow)

  const { data: turns = NO_TURNS } = useQuery(
    rpcClient.workspace.message.search.queryOptions({
      input: { id: chatId, query: searched, sessionId },
      enabled: searched !== '',
      gcTime: 0,
    }),
  )
  // Words may stand in a turn's text and not in what it draws, as marks of Markdown do. Such a turn is stepped to once.
  const [empty, setEmpty] = useState<readonly string[]>([])
  // Matches are found anew whenever other turns are drawn.
  const unloaded = useMemo(() => {
    const drawn = content ? drawnTurnIds(content) : new Set()
    const turnsOfDrawn = ranges.map(({ startContainer }) => turnAround(startContainer))
    return placeUnloaded(turns, (id) => drawn.has(id) || empty.includes(id), turnsOfDrawn)
  }, [content, empty, ranges, turns])

  const reveal = (match: Range | undefined) => {
    const jump = match && viewport ? centeringJump(match, viewport) : undefined
    if (!jump) return
    releaseAutoScroll()
    scrollToMessage(jump.messageId, { align: 'start', scrollMargin: jump.margin })
  }
  const show = (match: Range | undefined) => {
    setCurrent(match)
    onTurn(match && turnAround(match.startContainer))
    reveal(match)
  }

  const revealedFor = useRef('')
  const search = useEffectEvent((query: string) => {
    setSearched(query)
    setEmpty([])
    const match = query && content && viewport ? firstInView(findRanges(content, query), viewport) : undefined
    revealedFor.current = match ? query : ''
    show(match)
  })
  const showLate = useEffectEvent(() => viewport && show(firstInView(ranges, viewport)))
  useEffect(() => {
    // Folds that hold all the matches open a moment after the search.
    if (!ranges.length || revealedFor.current === searched) return undefined
    const frame = requestAnimationFrame(() => {
      revealedFor.current = searched
      showLate()
    })
    return () => cancelAnimationFrame(frame)
  }, [ranges, searched])
  useEffect(() => {
    latestWords.current = words
    const timer = setTimeout(() => search(words), words ? SEARCH_AFTER_MS : 0)
    return () => clearTimeout(timer)
  }, [words])

  const openFolds = useEffectEvent((folds: ReadonlySet<string>) => onFolds(folds))
  const folded = turns.flatMap(({ folded: hidden, id }) => (hidden ? id : [])).join()
  useEffect(() => {
    if (searched) openFolds(new Set(folded ? folded.split(',') : []))
  }, [folded, searched])

  const load = async (turn: string, pick: Pick) => {
    if (isStepping || !content) return
    const query = words
    setStepping(true)
    try {
      await loadOlderThrough(turn)
      // Other words are searched by now, or none: they have their own matches.
      if (latestWords.current !== query) return
      onTurn(turn)
      const landed = await drawnMatch({ content, pick, query, turn })
      if (latestWords.current !== query) return
      if (landed) show(landed)
      else setEmpty((known) => [...known, turn])
    } catch {
      // The page could not be read. The person stays where they are, and can step again.
    } finally {
      setStepping(false)
    }
  }
  const step = (isForward: boolean) => {
    const next = stepFind({ active: activeNow, drawn: ranges.length, forward: isForward, unloaded })
    if (next.kind === 'drawn') show(ranges[next.index])
    else if (next.kind === 'load') void load(next.turn.id, next.pick)
  }
  useImperativeHandle(ref, () => ({
    focus: () => {
      field.current?.focus()
      field.current?.select()
    },
    step,
  }))
  useEffect(() => field.current?.focus(), [])

  const close = () => {
    // What the reader stands in stays open.
    const fold = current?.startContainer.parentElement?.closest<HTMLElement>('[data-transcript-row^="worked:"]')
    onFolds(new Set(fold ? [fold.dataset.transcriptRow?.slice('worked:'.length) ?? ''] : []))
    latestWords.current = ''
    onTurn(undefined)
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
async function drawnMatch({ content, pick, query, turn }: Wanted): Promise<Range | undefined> {
  const until = performance.now() + DRAWN_WITHIN_MS
  for (;;) {
    const ranges = drawnTurnIds(content).has(turn) ? findRanges(content, query) : []
    const own = ranges.filter(({ startContainer }) => turnAround(startContainer) === turn)
    // A fold that holds it takes a moment to open.
    if (own.length || performance.now() > until) return pickAfterLoad(own, pick)
    await new Promise((resolve) => requestAnimationFrame(resolve))
  }
}
