import type { FoundInPage } from '@tesselwick/desktop/types/guests.ts'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { createPortal, flushSync } from 'react-dom'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { useAppZoomStyle } from '../../../kit/hooks/use-app-zoom-style.ts'
import { useFindTarget } from '../../../kit/find/find-target.ts'
import type { GuestHandle } from '../../../common/pages/guest-handle.ts'
import { pooledGuest } from '../../../common/pages/pool.ts'
import { FindRow } from '../../../kit/find/find-row.tsx'

const openers = new Map<BrowserTargetId, () => void>()
/** Opens the search of a visible page from a menu. It waits, because a closing menu returns the focus. */
export const openFindInPage = (targetId: BrowserTargetId): void => void setTimeout(() => openers.get(targetId)?.(), MENU_CLOSES_MS)
const MENU_CLOSES_MS = 100

const NOTHING: FoundInPage = { active: 0, matches: 0 }

const foundWords = ({ active, isUnreadable, matches }: FoundInPage) =>
  matches ? `${active} of ${matches}` : isUnreadable ? 'Can’t be searched' : 'No matches'

/** Searches a page with the browser's own search, in a field over the page. */
export function PageFind({ guest }: { guest: GuestHandle }) {
  const { targetId } = guest
  const [words, setWords] = useState<string>()
  const [found, setFound] = useState(NOTHING)
  const anchor = useRef<HTMLSpanElement>(null)
  const field = useRef<HTMLInputElement>(null)
  const asked = useRef(0)
  const zoom = useAppZoomStyle()
  const page = pooledGuest(targetId)
  const isOpen = words !== undefined

  async function look(text: string, isForward = true) {
    const ask = ++asked.current
    if (!text) guest.stopFind()
    const answer = text ? await guest.find(text, { isBackwards: !isForward }) : undefined
    if (ask === asked.current) setFound(answer ?? NOTHING)
  }
  function open() {
    // Focus the field before the next key press arrives.
    flushSync(() => setWords((before) => before ?? ''))
    field.current?.focus({ preventScroll: true })
    field.current?.select()
  }
  function close({ givesKeyboardBack = true } = {}) {
    asked.current++
    setWords(undefined)
    setFound(NOTHING)
    guest.stopFind({ keepsSelection: true })
    if (givesKeyboardBack) page?.guest.element.focus({ preventScroll: true })
  }
  useFindTarget({
    anchor,
    findAgain: (isForward) => (words ? void look(words, isForward) : open()),
    holdsKeyboard: () => page?.container.contains(document.activeElement) ?? false,
    openFind: open,
  })
  const openNow = useEffectEvent(open)
  const left = useEffectEvent(() => isOpen && close({ givesKeyboardBack: false }))
  useEffect(() => {
    const opener = () => openNow()
    openers.set(targetId, opener)
    return () => {
      if (openers.get(targetId) === opener) openers.delete(targetId)
    }
  }, [targetId])
  useEffect(() => guest.on('did-navigate', () => void left()), [guest])

  const row = isOpen && page && (
    <div className="absolute top-2 right-4 z-20 max-w-[calc(100%-2rem)]" style={zoom}>
      <FindRow
        found={words ? foundWords(found) : ''}
        hasMatches={found.matches > 0}
        label="Find in this page"
        onClose={close}
        onStep={(isForward) => void look(words, isForward)}
        onWords={(text) => {
          setWords(text)
          void look(text)
        }}
        ref={field}
        words={words}
      />
    </div>
  )
  return (
    <>
      <span hidden ref={anchor} />
      {/* Web pages are painted above the window's own screens, so this has to go into the page's container. */}
      {row && createPortal(row, page.container)}
    </>
  )
}
