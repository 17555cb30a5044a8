import { createFolding } from '@tesselwick/shared/folding.ts'
import { findInGuest, type FindInGuest } from '../../page/find-in-guest.ts'
import type { FoundInPage, Guest } from '../../types/guests.ts'
import type { Session } from '../pipe.ts'
import type { HeldGuest } from './held-guest.ts'

type Frame = { session: Session; contextId: number }
type Place = { frame: Frame; index: number }

/** Finds text in all frames of a page, one after the other. */
export function createFind(one: HeldGuest): Pick<Guest, 'find'> & { stop: Guest['stopFind'] } {
  let last = { text: '', isCaseSensitive: false, active: 0 }
  let shown: Frame | undefined

  const framesOf = () =>
    Array.from(one.parts.values()).flatMap(({ session, worlds }) =>
      Array.from(worlds.keys(), (contextId): Frame => ({ session, contextId })),
    )
  async function ask<Name extends keyof FindInGuest>({ session, contextId }: Frame, name: Name, ...given: Parameters<FindInGuest[Name]>) {
    const expression = `(globalThis.tesselwickFind ??= (${findInGuest.toString()})((${createFolding.toString()})())).${name}(...${JSON.stringify(given)})`
    const asked = session.send('Runtime.evaluate', { expression, contextId, returnByValue: true })
    return asked.then(
      ({ result }) => result.value as unknown,
      () => undefined, // The frame no longer exists.
    )
  }

  return {
    async find(text, { isBackwards = false, isCaseSensitive = false } = {}): Promise<FoundInPage> {
      const frames = text ? framesOf() : []
      const counts = await Promise.all(frames.map((frame) => ask(frame, 'search', text, isCaseSensitive)))
      const places = frames.flatMap((frame, at) => Array.from({ length: Number(counts[at] ?? 0) }, (_, index): Place => ({ frame, index })))
      const matches = places.length
      const isSame = last.text === text && last.isCaseSensitive === isCaseSensitive
      const from = isSame ? Math.min(last.active, matches) : isBackwards ? 1 : 0
      const active = matches && ((from + (isBackwards ? matches - 2 : 0)) % matches) + 1
      last = { text, isCaseSensitive, active }
      const place = places.at(active - 1)
      if (shown && shown.contextId !== place?.frame.contextId) await ask(shown, 'show', undefined)
      if (place) await ask(place.frame, 'show', place.index)
      shown = place?.frame
      return { matches, active }
    },
    async stop({ keepsSelection = false } = {}) {
      await Promise.all(framesOf().map((frame) => ask(frame, 'end', keepsSelection)))
      last = { text: '', isCaseSensitive: false, active: 0 }
      shown = undefined
    },
  }
}
