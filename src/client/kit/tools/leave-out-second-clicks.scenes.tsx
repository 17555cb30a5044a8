import { useState } from 'react'
import { leaveOutSecondClicks } from './leave-out-second-clicks.ts'

leaveOutSecondClicks()

/** A list that moves up as all rows but the last leave it, a button that puts a text field in its own place, one that opens something, and a stepper. */
export function Rows() {
  const [rows, setRows] = useState(['One', 'Two', 'Three', 'Four'])
  const [pressed, setPressed] = useState<string[]>([])
  const [isNaming, setNaming] = useState(false)
  const [isOpen, setOpen] = useState(false)
  const [zoom, setZoom] = useState(1)
  return (
    <>
      <button aria-expanded={isOpen} onClick={() => setOpen(!isOpen)} type="button">
        Undo 34 files
      </button>
      <button aria-label="Zoom in" onClick={() => setZoom(zoom + 1)} type="button">
        {zoom}
      </button>
      {isNaming ? (
        <input aria-label="Name" className="block" defaultValue="Some words" />
      ) : (
        <button className="block" onClick={() => setNaming(true)} type="button">
          Some words
        </button>
      )}
      <output className="block h-8">{pressed.join()}</output>
      {rows.map((row) => (
        <button
          className="block h-8 w-40"
          key={row}
          onClick={() => rows.length > 1 && setRows(rows.filter((other) => other !== row))}
          onPointerDown={() => setPressed([...pressed, row])}
          type="button"
        >
          {row}
        </button>
      ))}
    </>
  )
}
