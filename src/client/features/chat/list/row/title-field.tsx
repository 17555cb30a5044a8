import { Sparkles } from 'lucide-react'
import type { useChatRename } from '../../../../common/chats/rename-chat.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { ToolbarTooltip } from '../../../../kit/ui/toolbar-tooltip.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'

type TitleFieldProps = { className?: string; rename: ReturnType<typeof useChatRename> }

/** The field for renaming a chat. Leaving it saves, and Escape cancels. The sparkle button suggests a name. */
export const TitleField = ({ className, rename }: TitleFieldProps) => (
  <div
    className={cn('flex items-center rounded-xs bg-field text-sm font-medium inset-ring inset-ring-input', className)}
    onBlur={({ currentTarget, relatedTarget }) => {
      if (!currentTarget.contains(relatedTarget)) rename.submit()
    }}
    onKeyDown={(event) => {
      // Don't let keys leave the field: the list would move, and the window might close something.
      event.stopPropagation()
      if (event.nativeEvent.isComposing) return
      const isEnter = event.key === 'Enter' && event.target instanceof HTMLInputElement
      if (!isEnter && event.key !== 'Escape') return
      // Otherwise the same key press would also activate whatever gets the focus next.
      event.preventDefault()
      if (isEnter) rename.submit()
      else rename.cancel()
    }}
  >
    <input
      aria-label="Chat name"
      className="field-sizing-content min-w-0 flex-1 bg-transparent px-1.5 outline-none"
      onChange={({ target }) => rename.change(target.value)}
      // Focus the field, because the person has just chosen to rename the chat.
      ref={focusOnce}
      spellCheck={false}
      value={rename.value ?? ''}
    />
    <ToolbarTooltip label="Find a name">
      <button
        aria-disabled={rename.isSuggesting}
        className="grid size-5.5 shrink-0 place-items-center text-muted-foreground hover:text-foreground"
        onClick={() => void rename.suggest()}
        // Keep the focus in the field.
        onMouseDown={(event) => event.preventDefault()}
        type="button"
      >
        {rename.isSuggesting ? <Spinner className="size-3.5" delay={0} /> : <Sparkles size={14} />}
      </button>
    </ToolbarTooltip>
  </div>
)

function focusOnce(field: HTMLInputElement | null) {
  field?.focus()
  field?.select()
}
