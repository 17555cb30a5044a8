import { useStore } from 'jotai'
import { useCallback, useEffect, useEffectEvent, useMemo, useState } from 'react'
import { isLost, placedAtom, type CommentMarkPlace } from '../../../../common/comments/comment-places.ts'
import { useAskRevealer } from '../../../../common/comments/comment-revealers.ts'
import { numbered, stagedAsksAtom, useFileAsks } from '../../../../common/comments/staged-comments.ts'
import type { CommentMarkHost, CommentNumbers } from './step-comment-marks.ts'

/** Saves the marks' new positions once typing has paused for this long. */
const KEPT_AFTER_MS = 500

/** The id of the mark on the words that the person is currently writing a question about. */
const BEING_ASKED = 'being-asked'

type AskMarks = {
  /** Marks words while the person writes a question about them. Call it without a place to remove the mark. */
  markAsked: (place?: CommentMarkPlace) => void
  /** Marks the words of an ask that has been staged. */
  mark: (id: string, place: CommentMarkPlace) => void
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

  /** Saves where the host's marks are now, and forgets the places of asks that are gone. */
  const keep = useCallback(
    (from: CommentMarkHost) =>
      store.set(placedAtom, (places) => {
        const staged = new Set(store.get(stagedAsksAtom).map(({ id }) => id))
        const next = new Map(Array.from(places).filter(([id]) => staged.has(id)))
        for (const mark of from.askMarks()) {
          const place = next.get(mark.id)
          if (place) next.set(mark.id, { from: mark.from, quote: place.quote, to: mark.to })
        }
        return next
      }),
    [store],
  )
  const putBack = useEffectEvent((into: CommentMarkHost) => {
    const places = store.get(placedAtom)
    const missing: string[] = []
    for (const [id] of numbers) {
      const place = places.get(id)
      if (!place) continue
      into.addAskMark(id, place.from, place.to, place.quote)
      if (!into.askMarks().some((mark) => mark.id === id)) missing.push(id)
    }
    // The words of these asks are no longer in the file. Record that, so that the asks' pills show it.
    store.set(placedAtom, (held) => {
      const gone = missing.flatMap((id) => {
        const place = held.get(id)
        return place && !isLost(place) ? [[id, { ...place, to: place.from }] as const] : []
      })
      return gone.length ? new Map([...held, ...gone]) : held
    })
  })
  useEffect(() => {
    if (!host) return undefined
    putBack(host)
    let waiting: ReturnType<typeof setTimeout> | undefined
    const keepNow = () => {
      clearTimeout(waiting)
      keep(host)
    }
    const stop = host.hearAskMarks?.(() => {
      clearTimeout(waiting)
      waiting = setTimeout(keepNow, KEPT_AFTER_MS)
    })
    addEventListener('pagehide', keepNow)
    return () => {
      removeEventListener('pagehide', keepNow)
      stop?.()
      keepNow()
    }
  }, [host, keep])

  const count = useEffectEvent((into: CommentMarkHost) => into.setAskNumbers(numbers))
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
        if (place) host?.addAskMark(BEING_ASKED, place.from, place.to, place.quote)
      },
      mark(id, place) {
        setAsking(false)
        store.set(placedAtom, (places) => new Map(places).set(id, place))
        host?.addAskMark(id, place.from, place.to, place.quote)
      },
    }),
    [host, store],
  )
}
