import { useStore } from 'jotai'
import { useCallback, useEffect, useEffectEvent, useMemo, useState } from 'react'
import { atLines, quoteLines } from '../../../../common/comments/comment-lines.ts'
import { isLost, placedAtom } from '../../../../common/comments/comment-places.ts'
import { useAskRevealer } from '../../../../common/comments/comment-revealers.ts'
import { placeComments } from '../../../../common/comments/place-comments.ts'
import { numbered, stagedAsksAtom, useFileAsks } from '../../../../common/comments/staged-comments.ts'
import { registerFileFlush } from '../../../../common/files/live/open-editors.ts'
import type { CommentMarkHost, CommentNumbers } from './step-comment-marks.ts'

/** Saves the marks' new positions once typing has paused for this long. */
const KEPT_AFTER_MS = 500

/** The id of the mark on the words that the person is currently writing a question about. */
const BEING_ASKED = 'being-asked'

type AskMarks = {
  /** Marks words while the person writes a question about them. Call it without a place to remove the mark. */
  markAsked: (place?: { from: number; to: number }) => void
  /** Gives these words to the ask that has been staged. Others may have moved them since. */
  mark: (id: string) => void
}

/** Keeps an editor's marks in step with the asks about its file. */
export function useAskMarks(path: string, host: CommentMarkHost | undefined): AskMarks {
  const store = useStore()
  const asks = useFileAsks(path)
  const [isAsking, setAsking] = useState(false)
  const numbers = useMemo((): CommentNumbers => {
    const staged = numbered(asks, (ask) => ask.path).map(({ ask, n }) => [ask.id, n] as const)
    return isAsking ? [...staged, [BEING_ASKED, 0]] : staged
  }, [asks, isAsking])
  const key = numbers.map((pair) => pair.join(':')).join()

  /** Saves where the host's marks are now and what they cover, and forgets the places of asks that are gone. */
  const keep = useCallback(
    (from: CommentMarkHost) => {
      const marks = new Map(from.askMarks().map((mark) => [mark.id, mark]))
      const text = from.markedText()
      store.set(placedAtom, (places) => {
        const staged = store.get(stagedAsksAtom).map(({ id }) => id)
        return new Map(
          staged.flatMap((id) => {
            const [mark, before] = [marks.get(id), places.get(id)]
            if (!mark) return before ? [[id, before] as const] : []
            const words = mark.from < mark.to ? text.quote(mark.from, mark.to) : before
            return words ? [[id, { ...words, from: mark.from, to: mark.to }] as const] : []
          }),
        )
      })
      store.set(
        stagedAsksAtom,
        placeComments(({ id, target }) => {
          const mark = marks.get(id)
          if (!mark || mark.from === mark.to) return undefined
          const found = from.linesInFile(mark.from, mark.to)
          return {
            excerpt: text.quote(mark.from, mark.to).quote,
            ...(found && { lines: quoteLines(found.file, found.lines), target: atLines(target, found.lines) }),
          }
        }),
      )
    },
    [store],
  )
  /** Marks the asks that have no mark yet, such as those that have followed their file to another path. */
  const count = useEffectEvent((into: CommentMarkHost) => {
    const places = store.get(placedAtom)
    const marked = new Set(into.askMarks().map(({ id }) => id))
    const missing: string[] = []
    for (const [id] of numbers) {
      const place = marked.has(id) ? undefined : places.get(id)
      const found = place && into.markedText().find(place)
      if (found) into.addAskMark(id, found.from, found.to)
      else if (place) missing.push(id)
    }
    // The words of these asks are no longer in the file. Record that, so that the asks' pills show it.
    store.set(placedAtom, (held) => {
      const gone = missing.flatMap((id) => {
        const place = held.get(id)
        return place && !isLost(place) ? [[id, { ...place, to: place.from }] as const] : []
      })
      return gone.length ? new Map([...held, ...gone]) : held
    })
    into.setAskNumbers(numbers)
  })
  useEffect(() => {
    if (!host) return undefined
    let waiting: ReturnType<typeof setTimeout> | undefined
    const keepNow = () => {
      clearTimeout(waiting)
      keep(host)
    }
    const stop = host.hearAskMarks(() => {
      clearTimeout(waiting)
      waiting = setTimeout(keepNow, KEPT_AFTER_MS)
    })
    addEventListener('pagehide', keepNow)
    // Before a message is sent, its comments have to name the places in the saved file.
    const unregister = registerFileFlush(path, () => host.flush().finally(keepNow))
    return () => {
      removeEventListener('pagehide', keepNow)
      unregister()
      stop()
      keepNow()
    }
  }, [host, keep, path])

  useEffect(() => {
    if (host) count(host)
  }, [host, key])

  useAskRevealer(
    path,
    host &&
      (({ id, ...place }) => {
        if (id !== undefined && host.askMarks().some((mark) => mark.id === id)) host.revealAskMark(id)
        else host.revealAskPlace?.(place)
      }),
  )
  return useMemo(
    () => ({
      markAsked(place) {
        setAsking(place !== undefined)
        if (place) host?.addAskMark(BEING_ASKED, place.from, place.to)
      },
      mark(id) {
        setAsking(false)
        const asked = host?.askMarks().find((mark) => mark.id === BEING_ASKED)
        if (!host || !asked) return
        host.addAskMark(id, asked.from, asked.to)
        keep(host)
      },
    }),
    [host, keep],
  )
}
