import { useCallback, useState, type KeyboardEvent, type ReactNode } from 'react'
import { useOpenInApp } from '../../open-elsewhere/use-open-in-app.ts'
import { ReadOnlyNote } from './editor-notes.tsx'
import { ShownOnlyContext } from './shown-only-context.ts'

/**
 * Around a document that has a caret or a selected cell but can't be edited here. If the person types, tells them so and where they can
 * edit it.
 */
export function ShownOnly({ children, hostPath }: { children: ReactNode; hostPath: string }) {
  const [hasTried, setHasTried] = useState(false)
  const tell = useCallback(() => setHasTried(true), [])
  return (
    <div className="flex size-full flex-col" onKeyDownCapture={(event) => isTyping(event) && tell()}>
      {hasTried && <EditedElsewhere hostPath={hostPath} />}
      <div className="relative min-h-0 flex-1">
        <ShownOnlyContext value={tell}>{children}</ShownOnlyContext>
      </div>
    </div>
  )
}

function isTyping({ altKey, ctrlKey, key, metaKey, target }: KeyboardEvent): boolean {
  if (altKey || ctrlKey || metaKey || (target instanceof HTMLElement && target.closest('input, textarea'))) return false
  return key === 'Backspace' || key === 'Delete' || (key.length === 1 && key !== ' ')
}

function EditedElsewhere({ hostPath }: { hostPath: string }) {
  const { label, open } = useOpenInApp({ hostPath })
  return (
    <ReadOnlyNote>
      <span role="status">Tesselwick shows this file, but can’t change it.</span>{' '}
      <button className="underline underline-offset-2 hover:text-foreground" onClick={open} type="button">
        {label}
      </button>
    </ReadOnlyNote>
  )
}
