/*
 * Draws a trail of five names in a box whose width and zoom are set from outside, through a
 * function on `window`. The first name has its own icon, while the others rely on `foldMark` to be
 * able to fold.
 */
import { House } from 'lucide-react'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { PathSeparator } from '../../files/trail/path-separator.tsx'
import { SystemFolderIcon } from '../../../kit/icons/folder-glyph.tsx'
import { FoldingTrail } from './folding-trail.tsx'

/**
 * The browser test expects exactly these names in this order.
 */
const LABELS = ['maren', 'Documents', 'Choir of the old town', 'Tour 2027, Ghent and Bruges', 'Letters to parents and neighbours']

export function Trail() {
  const [{ width, zoom }, setRoom] = useState({ width: 900, zoom: 1 })
  // `flushSync` puts the new size into the DOM before the call returns, so the caller can start
  // counting frames at once.
  Object.assign(window, { setRoom: (next: { width: number; zoom: number }) => flushSync(() => setRoom(next)) })
  return (
    <div className="bg-background p-4 text-sm" style={{ zoom }}>
      <div className="flex rounded-md bg-secondary" data-room style={{ width }}>
        <FoldingTrail
          foldMark={<SystemFolderIcon className="size-3.5" />}
          labels={LABELS}
          marks={LABELS.map((_, index) => index === 0 && <House absoluteStrokeWidth key="home" size={14} strokeWidth={1.5} />)}
          separator={<PathSeparator className="mx-1" />}
          trail="one"
          labelClassName={(index) => (index === LABELS.length - 1 ? 'font-medium' : 'text-soft-foreground')}
          wrapPart={(content) => (
            <button className="flex rounded-sm hover:bg-accent" type="button">
              {content}
            </button>
          )}
        />
      </div>
    </div>
  )
}
