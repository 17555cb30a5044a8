import { useQuery } from '@tanstack/react-query'
import { useCallback, useEffect, useEffectEvent, useImperativeHandle, useMemo, useRef, useState, type Ref } from 'react'
import { flushSync } from 'react-dom'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { foldText } from '@tesselwick/shared/folding.ts'
import { findRanges, liveRange, useFindHighlights } from '../../../../kit/find/find-highlights.ts'
import type { Search } from '../../../../kit/find/sought-words.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { useMessageScroller } from '../message-scroller/index.ts'
import { drawnTurnIds, firstTurnInView, turnAround } from '../turn/turn-rows.ts'
import { centeringJump, firstInView } from './centering-jump.ts'
import { DRAWN_WITHIN_MS, drawnMatch } from './drawn-match.ts'
import { FindRow } from '../../../../kit/find/find-row.tsx'
import { keptPlace, placeUnloaded, stepFind, type Pick } from '../../../../kit/find/step-find.ts'

const SEARCH_AFTER_MS = 120

const NO_TURNS: never[] = []

export type ChatFindHandle = { focus: () => void; step: (isForward: boolean) => void }

type ChatFindProps = {
  chatId: ChatId
  sessionId: SessionId
  /** The element with the transcript's rows, and the one that scrolls them. */
  content: HTMLElement | null
  viewport: HTMLElement | null
  loadOlderThrough: (messageId: string) => Promise<boolean>
  onClose: () => void
  /** Called with the turns whose folds contain matches and should open. */
  onFolds: (turns: ReadonlySet<string>) => void
  /** Called with each search. Long blocks that hold its words must then show all of their text. */
  onSearch: (search: Search) => void
  /** Called with the turns that must be drawn: the one with the current match, and the one that a step is heading for. */
  onTurns: (turns: readonly string[]) => void
  ref?: Ref<ChatFindHandle>
}

/** Searches a whole chat, including turns that aren't drawn, and steps from match to match. */
export function ChatFind(props: ChatFindProps) {
  const { chatId, content, loadOlderThrough, onClose, onFolds, onSearch, onTurns, ref, sessionId, viewport } = props
  const field = useRef<HTMLInputElement>(null)
  const { releaseAutoScroll, scrollToMessage } = useMessageScroller()
  const [words, setWords] = useState('')
  const [searched, setSearched] = useState('')
  const [current, setCurrent] = useState<Range>()
  const [currentTurn, setCurrentTurn] = useState<string>()
  /** The turn that a step is heading for. */
  const [heading, setHeading] = useState<string>()
  const isStepping = heading !== undefined
  const latestWords = useRef('')
  /** A step to take as soon as the positions of the matches are known. */
  const owedStep = useRef<{ isForward: boolean }>(undefined)

  useEffect(() => {
    onTurns([currentTurn, heading].filter((turn) => turn !== undefined))
    return () => onTurns(NO_TURNS)
  }, [currentTurn, heading, onTurns])

  // Find the current match again in each new search, so that it stays current while the reply grows.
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
  // Turns with matches in their text but not on screen, such as in Markdown syntax. A step discovers them, and moves on.
  const [empty, setEmpty] = useState<ReadonlySet<string>>(() => new Set())
  const unloadedAround = useCallback(
    (matches: readonly StaticRange[]) => {
      const drawn = content ? drawnTurnIds(content) : new Set()
      const turnsOfDrawn = matches.map(({ startContainer }) => turnAround(startContainer))
      return placeUnloaded(turns, (id) => drawn.has(id) || empty.has(id), turnsOfDrawn)
    },
    [content, empty, turns],
  )
  // `ranges` changes whenever other turns are drawn, so this stays current.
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

  // Hidden text with matches opens only for a moment after the search starts. Later matches come into view because the reader scrolls, and
  // going to them would move the text.
  const hiddenOpenUntil = useRef(0)
  const search = useEffectEvent((query: string) => {
    const height = content?.offsetHeight
    // Without words, the blocks of the last search stay as they are, so that the text doesn't move when the row opens or closes.
    if (query) flushSync(() => onSearch({ words: foldText(query) }))
    const hasChanged = content?.offsetHeight !== height
    hiddenOpenUntil.current = hasChanged ? performance.now() + DRAWN_WITHIN_MS : 0
    setSearched(query)
    setEmpty(new Set())
    show(query && content && viewport && !hasChanged ? firstInView(findRanges(content, query), viewport) : undefined)
  })
  useEffect(() => {
    latestWords.current = words
    owedStep.current = undefined
    const timer = setTimeout(() => search(words), words ? SEARCH_AFTER_MS : 0)
    return () => clearTimeout(timer)
  }, [words])

  const openFolds = useEffectEvent((folds: string[]) => {
    const drawn = content && drawnTurnIds(content)
    if (folds.some((id) => drawn?.has(id))) hiddenOpenUntil.current = performance.now() + DRAWN_WITHIN_MS
    onFolds(new Set(folds))
  })
  const folded = turns.flatMap(({ folded: hidden, id }) => (hidden ? id : [])).join()
  useEffect(() => {
    if (searched) openFolds(folded ? folded.split(',') : [])
  }, [folded, searched])
  const showLate = useEffectEvent(() => viewport && show(firstInView(ranges, viewport)))
  useEffect(() => {
    if (current || isStepping || !ranges.length || performance.now() > hiddenOpenUntil.current) return undefined
    // First let the scroller keep its place in the text, whose height has changed.
    let frame = requestAnimationFrame(() => (frame = requestAnimationFrame(() => showLate())))
    return () => cancelAnimationFrame(frame)
  }, [current, isStepping, ranges])

  const load = async (turn: string, pick: Pick) => {
    if (isStepping || !content) return
    const query = searched
    setHeading(turn)
    try {
      await loadOlderThrough(turn)
      // The person has changed the search in the meantime.
      if (latestWords.current !== query) return
      const landed = await drawnMatch({ content, pick, query, turn })
      if (latestWords.current !== query) return
      if (landed) return show(landed)
      setEmpty((known) => new Set(known).add(turn))
      owedStep.current = { isForward: pick === 'first' }
    } catch {
      // The page couldn't be loaded. The person stays where they are and can try again.
    } finally {
      setHeading(undefined)
    }
  }
  const step = (isForward: boolean) => {
    owedStep.current = isCounted ? undefined : { isForward }
    if (!isCounted) return
    // Since the last search, turns may have been removed from the view, and the end of a growing reply may have been redrawn.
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
    // Keep the fold open that the reader is in, even if the first match in it hasn't been shown yet.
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

/** Says in which direction the matches are when none of them is drawn. */
function whereAway(unloaded: readonly { id: string }[], viewport: HTMLElement | null): string {
  const here = viewport && firstTurnInView(viewport)
  const above = unloaded.filter(({ id }) => !here || id < here).length
  return above === unloaded.length ? 'further up' : above ? 'elsewhere' : 'further down'
}
