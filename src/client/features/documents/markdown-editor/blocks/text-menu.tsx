import type { EditorView } from '@milkdown/kit/prose/view'
import { createContext, useContext, useState, type ComponentProps, type KeyboardEvent } from 'react'
import { DropdownMenu, DropdownMenuContent } from '../../../../kit/ui/dropdown-menu.tsx'

const CloseContext = createContext(() => {})

/** A menu over the text. */
export function TextMenu({ defaultOpen = false, onOpenChange, ...props }: ComponentProps<typeof DropdownMenu>) {
  const [isOpen, setOpen] = useState(defaultOpen)
  return (
    <CloseContext value={() => setOpen(false)}>
      <DropdownMenu
        {...props}
        onOpenChange={(next, details) => {
          setOpen(next)
          onOpenChange?.(next, details)
        }}
        open={isOpen}
      />
    </CloseContext>
  )
}

type TextMenuContentProps = ComponentProps<typeof DropdownMenuContent> & { view: EditorView }

/** Gives the keyboard back to the text as the menu closes. A letter closes it, too: whoever writes on means the text, not an item. */
export function TextMenuContent({ view, ...props }: TextMenuContentProps) {
  const close = useContext(CloseContext)
  return (
    <DropdownMenuContent
      align="start"
      onCloseAutoFocus={(event) => {
        event.preventDefault()
        // The menu has faded out by now, and the person may already be in another one.
        if (document.activeElement === document.body) view.focus()
      }}
      onKeyDownCapture={(event) => {
        if (!isWritten(event)) return
        event.stopPropagation()
        close()
        // The browser then types the letter there.
        view.focus()
      }}
      {...props}
    />
  )
}

const isWritten = ({ altKey, ctrlKey, key, metaKey }: KeyboardEvent) => !altKey && !ctrlKey && !metaKey && /^[^\s]$/u.test(key)
