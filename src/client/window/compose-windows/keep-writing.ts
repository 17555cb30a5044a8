import { getDefaultStore } from 'jotai'
import { focusComposerAtEnd } from '../../common/comments/focus-composer.ts'
import { composeAtom, groupOfEntry } from '../../common/tabs/compose-state.ts'
import { keyboardHolder } from '../../kit/keyboard-focus/person-writes.ts'

/**
 * Lets a draft and its chat change places in a small window. The focus goes along, unless the person is elsewhere by now, such as in the
 * document that they have asked about.
 */
export function keepWriting(from: string, to: string, change: () => void): void {
  const holder = keyboardHolder()
  const isHere = !holder || holder.closest(`[data-compose-window=${CSS.escape(from)}]`) !== null
  change()
  const isUp = getDefaultStore()
    .get(composeAtom)
    .some((entry) => groupOfEntry(entry) === to && !entry.isDown)
  if (isHere && isUp) focusComposerAtEnd(to)
}
