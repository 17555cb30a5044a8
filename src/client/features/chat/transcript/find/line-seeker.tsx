/*
 * Takes the reader to a line of the chat that was chosen elsewhere. An effect runs one seek for a
 * sought line: it asks over RPC for the turns that match, has one of them loaded, unfolded and
 * drawn, then scrolls to the match and flashes the block around it. The component draws nothing
 * itself, and clears the atom with the sought line when the seek is over.
 */
import { foldText } from '@tesselwick/shared/folding.ts'
import { wordsOf } from '@tesselwick/shared/word-ranges.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { useSetAtom } from 'jotai'
import { useEffect, useEffectEvent } from 'react'
import { captureException } from '../../../../common/base/capture.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { liveRange } from '../../../../kit/find/find-highlights.ts'
import type { Search } from '../../../../kit/find/sought-words.ts'
import { flashJumpTarget } from '../../../../kit/tools/hash-links.ts'
import { soughtLineAtom, type SoughtLine } from '../../sought-line.ts'
import { useMessageScroller } from '../message-scroller/index.ts'
import { centeringJump } from './centering-jump.ts'
import { drawnMatch } from './drawn-match.ts'

const BLOCKS = 'h1, h2, h3, h4, h5, h6, li, p, pre, tr'

type LineSeekerProps = {
  content: HTMLElement
  loadOlderThrough: (messageId: string) => Promise<boolean>
  /** These are called as by the search of the transcript. */
  onFolds: (turns: ReadonlySet<string>) => void
  onSearch: (search: Search) => void
  onTurns: (turns: readonly string[]) => void
  sessionId: SessionId
  sought: SoughtLine
  viewport: HTMLElement
}

/** Leads to the line for which the person opened the chat, however far up it is. */
export function LineSeeker({ content, loadOlderThrough, onFolds, onSearch, onTurns, sessionId, sought, viewport }: LineSeekerProps) {
  const setSought = useSetAtom(soughtLineAtom)
  const { releaseAutoScroll, scrollToMessage } = useMessageScroller()
  // As an effect event, this reads the current props without making them dependencies, so a
  // changed `content` or `viewport` doesn't start the seek over.
  const seek = useEffectEvent(async ({ chat, line, words }: SoughtLine, signal: AbortSignal) => {
    // The line comes from the text as it was written. If it is drawn in another way, such as a row of a table, the words lead there.
    const queries = [line.replace(/^…/, ''), ...wordsOf(words).toSorted((one, other) => other.length - one.length)]
    for (const query of queries) {
      const turn = (await rpcClient.workspace.message.search.call({ id: chat, query, sessionId }, { signal })).at(-1)
      if (!turn) continue
      onSearch({ words: foldText(query) })
      // Without a match in the shown part, the match lies in a fold, which must open before the
      // drawn text can contain it.
      if (!turn.shown) onFolds(new Set([turn.id]))
      onTurns([turn.id])
      await loadOlderThrough(turn.id)
      const place = signal.aborted ? undefined : await drawnMatch({ content, pick: 'last', query, turn: turn.id })
      if (signal.aborted) return
      // The turn matched, but no match was found in its drawn text in time, so the next query is
      // tried.
      if (!place) continue
      const match = liveRange(place)
      releaseAutoScroll()
      // There is no jump if the match is already visible. Its block still flashes.
      const jump = centeringJump(match, viewport)
      if (jump) scrollToMessage(jump.messageId, { align: 'start', scrollMargin: jump.margin })
      const around = match.startContainer.parentElement
      const block = around?.closest(BLOCKS) ?? around
      if (block) flashJumpTarget(block)
      return
    }
  })
  useEffect(() => {
    const left = new AbortController()
    const { signal } = left
    // An aborted seek neither reports its error nor clears the atom, which may already hold the
    // next line.
    seek(sought, signal)
      .catch((error: unknown) => signal.aborted || captureException(error))
      .finally(() => signal.aborted || setSought(undefined))
    return () => {
      left.abort()
      onTurns([])
    }
  }, [onTurns, setSought, sought])
  return null
}
