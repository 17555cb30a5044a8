import { useLayoutEffect, type KeyboardEvent, type RefObject, type SyntheticEvent } from 'react'
import { cn } from '../../../lib/cn.ts'

type NameFieldProps = {
  className?: string
  /** What the field opens with. */
  draft: string
  inputRef: RefObject<HTMLInputElement | null>
  onAccept: (text: string) => void
  onCancel: () => void
  onInput?: (text: string) => void
  /** Where the caret was as the field last went, with a row that was scrolled away. */
  caret?: RefObject<readonly [start: number, end: number] | null>
  readOnly: boolean
}

/** Where a row's name is edited in its place. It takes the keyboard as it comes, and no event of its own reaches the row. */
export function FileSystemNameField({ caret, className, draft, inputRef, onAccept, onCancel, onInput, readOnly }: NameFieldProps) {
  useLayoutEffect(() => {
    const input = inputRef.current
    if (!input) return undefined
    input.focus({ preventScroll: true })
    input.setSelectionRange(...(caret?.current ?? [0, stemLength(input.value)]))
    return () => {
      if (caret) caret.current = [input.selectionStart ?? 0, input.selectionEnd ?? 0]
    }
  }, [caret, inputRef])

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    // Return also picks a word of an input method.
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault()
    if (event.key === 'Escape') onCancel()
    else onAccept(event.currentTarget.value)
  }
  return (
    <input
      ref={inputRef}
      aria-label="Name"
      autoComplete="off"
      className={cn(
        'field-sizing-content -mx-1 max-w-full min-w-4 rounded-xs bg-card px-1 text-foreground outline-3 outline-ring/50',
        readOnly && 'text-muted-foreground',
        className,
      )}
      defaultValue={draft}
      readOnly={readOnly}
      spellCheck={false}
      type="text"
      onClick={keep}
      onContextMenu={keep}
      onCopy={keep}
      onCut={keep}
      onDoubleClick={keep}
      onInput={(event) => onInput?.(event.currentTarget.value)}
      onKeyDown={onKeyDown}
      onPaste={keep}
      onPointerDown={keep}
      onBlur={(event) => {
        // Another program has the keyboard: the person comes back to the field as it was.
        if (document.hasFocus()) onAccept(event.currentTarget.value)
      }}
    />
  )
}

const keep = (event: SyntheticEvent) => event.stopPropagation()

/** The name before its extension is what is mostly changed. */
function stemLength(name: string): number {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? dot : name.length
}
