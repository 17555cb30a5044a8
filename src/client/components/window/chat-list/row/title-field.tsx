import type { InlineRename } from '../../../../hooks/use-inline-rename.ts'
import { cn } from '../../../../lib/cn.ts'

/** A chat's title while it is being changed. Leaving the field saves, Escape does not. */
export const TitleField = ({ className, rename }: { className?: string; rename: InlineRename }) => (
  <input
    aria-label="Chat name"
    // The person asked to write here.
    ref={(field) => {
      if (field && document.activeElement !== field) {
        field.focus()
        field.select()
      }
    }}
    className={cn('min-w-0 rounded-xs bg-field text-sm font-medium inset-ring inset-ring-input outline-none', className)}
    onBlur={rename.submit}
    onChange={({ target }) => rename.change(target.value)}
    onKeyDown={(event) => {
      // The keys are the field's: the list would walk with them, the window close something.
      event.stopPropagation()
      if (event.nativeEvent.isComposing) return
      if (event.key !== 'Enter' && event.key !== 'Escape') return
      // What takes the keyboard next would be pressed by the same key.
      event.preventDefault()
      if (event.key === 'Enter') rename.submit()
      else rename.cancel()
    }}
    spellCheck={false}
    value={rename.value ?? ''}
  />
)
