import { useLayoutEffect, type KeyboardEvent, type RefObject, type SyntheticEvent } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'

type NameFieldProps = {
  className?: string
  /** The initial text. */
  draft: string
  inputRef: RefObject<HTMLInputElement | null>
  onAccept: (text: string) => void
  onCancel: () => void
  onInput?: (text: string) => void
  /** The caret's position when the field was last unmounted because its row was scrolled out of view. */
  caret?: RefObject<readonly [start: number, end: number] | null>
  readOnly: boolean
}

/** The field for renaming a row in place. It takes the focus when it can be edited, and none of its events reach the row. */
export function FileSystemNameField({ caret, className, draft, inputRef, onAccept, onCancel, onInput, readOnly }: NameFieldProps) {
  useLayoutEffect(() => {
    const input = inputRef.current
    // While the name is being saved, the person has gone on.
    if (!input || readOnly) return undefined
    input.focus({ preventScroll: true })
    input.setSelectionRange(...(caret?.current ?? [0, stemLength(input.value)]))
    return () => {
      if (caret) caret.current = [input.selectionStart ?? 0, input.selectionEnd ?? 0]
    }
  }, [caret, inputRef, readOnly])

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    // While an input method is composing, Return only confirms a word.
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
        // If the window has lost the focus, keep the field open for when the person comes back.
        if (document.hasFocus()) onAccept(event.currentTarget.value)
      }}
    />
  )
}

const keep = (event: SyntheticEvent) => event.stopPropagation()

/** The length of a name without its extension, which is the part that people usually change. */
function stemLength(name: string): number {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? dot : name.length
}
