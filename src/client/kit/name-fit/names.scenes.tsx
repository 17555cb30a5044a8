/*
 * Draws names for the browser tests to measure. Each scene puts a function on `window` while it
 * renders, and a test calls it to change the width and zoom, the text, or whether the name is
 * shown. `Rows` and `Tiles` draw the same 300 names, the first on one line and the second on up to
 * two.
 */
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { AppZoomContext } from '../hooks/use-app-zoom-style.ts'
import { MiddleTruncate } from './middle-truncate.tsx'
import { TwoLineTruncate } from './two-line-truncate.tsx'

const KINDS = [
  'Coach offer 35 seats.pdf',
  'Practice_track_second_alto-take-12.mp3',
  'e\u0301te\u0301 a\u0300 la cre\u0300me bru\u0302le\u0301e et autres recettes.docx',
  '👩‍👩‍👧‍👦👍🏽🇧🇪🇳🇱 Family trip to the seaside 🏖️🏖️🏖️.jpeg',
  'تقرير الاجتماع السنوي لمجلس الإدارة 2026.xlsx',
  'דוח שנתי מפורט על הוצאות המקהלה.pdf',
  '年度報告書の最終版を確認してください.pptx',
  'हिन्दी में लिखी गई एक लंबी फ़ाइल का नाम.txt',
  `${'Verylongwithoutanybreak'.repeat(10)}.markdown`,
  '.gitignore',
  'WWWWWWWWWW MMMMMMMM.PNG',
  'illi-illi-illi-illi-illi-illi.txt',
  'two  spaces   and\na line break.txt',
  'Minutes',
  'AVATAR To. Ty. fjord ffi VAWA.tar.gz',
]
/**
 * The 15 kinds come first as they are. Later names start with their index, such as `15 Coach offer
 * 35 seats.pdf`, which keeps all 300 different, as the React keys need.
 */
export const NAMES = Array.from({ length: 300 }, (_, index) => {
  const name = KINDS[index % KINDS.length]
  return index < KINDS.length ? name : `${index} ${name}`
})

/** The tests set the width for each name and the zoom. */
function useRoom() {
  const [room, setRoom] = useState({ width: 108, zoom: 1 })
  // `flushSync` puts the new size in the page before `setRoom` returns, so the frames that a test
  // then waits for already have it.
  Object.assign(window, { setRoom: (next: typeof room) => flushSync(() => setRoom(next)) })
  return room
}

export function Rows() {
  const { width, zoom } = useRoom()
  return (
    <AppZoomContext value={zoom}>
      <div className="flex flex-wrap gap-x-3 p-4 text-sm" style={{ zoom }}>
        {NAMES.map((name) => (
          <div className="flex" data-name key={name} style={{ width }}>
            <MiddleTruncate extension text={name} />
          </div>
        ))}
      </div>
    </AppZoomContext>
  )
}

export function Tiles() {
  const { width, zoom } = useRoom()
  return (
    <AppZoomContext value={zoom}>
      <div className="flex flex-wrap gap-3 p-4 text-center text-xs" style={{ zoom }}>
        {NAMES.map((name) => (
          <div data-name key={name} style={{ width }}>
            <TwoLineTruncate extension text={name} />
          </div>
        ))}
      </div>
    </AppZoomContext>
  )
}

export function Marked() {
  const [text, setText] = useState('Practice track, second alto.mp3')
  Object.assign(window, { setText: (next: string) => flushSync(() => setText(next)) })
  return (
    <div className="w-40 p-4 text-sm">
      <MiddleTruncate
        renderText={(piece, start) => (
          <mark key={start} data-start={start}>
            {piece}
          </mark>
        )}
        text={text}
      />
    </div>
  )
}

/** Drawn before its tab is shown. */
export function Hidden() {
  // Inside a `hidden` element the name has no width, so the whole text stays in place until
  // showing it triggers the resize observer.
  const [isShown, setShown] = useState(false)
  Object.assign(window, { show: () => setShown(true) })
  return (
    <div className="text-sm">
      <div className="w-30" hidden={!isShown}>
        <MiddleTruncate extension text="Practice track, second alto.mp3" />
      </div>
    </div>
  )
}
