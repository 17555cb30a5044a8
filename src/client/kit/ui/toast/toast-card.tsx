import { CircleAlert, CircleCheck, Info, SquareTerminal, X } from 'lucide-react'
import { useRef, type MouseEvent, type ReactNode } from 'react'
import { useAppZoomStyle } from '../../hooks/use-app-zoom-style.ts'
import { graphemes } from '../../name-fit/fit-name.ts'
import { Button } from '../button.tsx'
import { Spinner } from '../spinner.tsx'

export type ToastKind = 'message' | 'success' | 'info' | 'error' | 'work' | 'dev'
/** A button of a toast. A click closes the toast, unless the event's default is prevented. */
export type ToastButton = {
  label: ReactNode
  onClick?: (event: MouseEvent<HTMLButtonElement>) => void
  /** The toast tells of something that was undone, so the undo key leaves its button alone. */
  isOfUndo?: boolean
}
export type ToastWords = ReactNode | (() => ReactNode)

const ICONS: Record<ToastKind, ReactNode> = {
  message: null,
  success: <CircleCheck className="text-success-ink" />,
  info: <Info className="text-muted-foreground" />,
  error: <CircleAlert className="text-destructive-ink" />,
  work: <Spinner className="text-muted-foreground" delay={0} />,
  dev: <SquareTerminal className="text-developer" />,
}

type ToastCardProps = {
  kind: ToastKind
  title: ToastWords
  description?: ToastWords
  icon?: ReactNode
  action?: ToastButton
  cancel?: ToastButton
  /** Called after one of the buttons was clicked, to close the toast. */
  onActed: () => void
  /** If missing, the toast can't be dismissed. */
  onDismiss: (() => void) | undefined
}

/** A toast with a title, a description and buttons. */
export function ToastCard({ action, cancel, description, icon, kind, onActed, onDismiss, title }: ToastCardProps) {
  const mark = icon ?? ICONS[kind]
  const words = drawnToastWords(description)
  const hasActed = useRef(false)
  const button = ({ isOfUndo, label, onClick }: ToastButton, variant: 'default' | 'ghost') => (
    <Button
      data-undo={label === 'Undo' && !isOfUndo ? '' : undefined}
      onClick={(event) => {
        // Ignore the second click of a double click, because the toast is still there while it fades out.
        if (hasActed.current) return
        giveBackFocus(event.currentTarget)
        onClick?.(event)
        if (event.isDefaultPrevented()) return
        hasActed.current = true
        onActed()
      }}
      size="xs"
      variant={variant}
    >
      {label}
    </Button>
  )
  return (
    <div
      className="group/toast relative flex w-89 max-w-[calc(100vw/var(--content-zoom)-2rem)] gap-2.5 rounded-xl bg-popover py-3 pr-3 pl-3.5 text-sm text-popover-foreground shadow-float-md in-[[data-sonner-toast]:focus-visible]:outline-3 in-[[data-sonner-toast]:focus-visible]:outline-ring/50"
      style={useAppZoomStyle()}
    >
      {mark && <span className="flex h-4.5 shrink-0 items-center">{mark}</span>}
      {/* Buttons move below the text if they would leave too little space for it. */}
      <div className="flex min-w-0 flex-1 flex-wrap justify-end gap-x-2.5 gap-y-2">
        <div className="min-w-0 flex-[1_1_12rem] wrap-anywhere">
          <div className="line-clamp-3 font-medium">{withShortNames(drawnToastWords(title))}</div>
          {/* A file name in the text can be thousands of characters long. */}
          {words && <div className="mt-0.5 max-h-28 overflow-y-auto whitespace-pre-line text-muted-foreground">{words}</div>}
        </div>
        {(action || cancel) && (
          <div className="-my-0.75 flex shrink-0 items-start gap-1">
            {cancel && button(cancel, 'ghost')}
            {action && button(action, 'default')}
          </div>
        )}
      </div>
      {onDismiss && (
        <button
          aria-label="Dismiss"
          className="absolute -top-2 -right-2 grid size-5 place-items-center rounded-full bg-popover text-muted-foreground opacity-0 shadow-sm transition-opacity group-hover/toast:opacity-100 hover:text-foreground focus-visible:opacity-100"
          data-dismiss
          onClick={(event) => {
            giveBackFocus(event.currentTarget)
            onDismiss()
          }}
          type="button"
        >
          <X size={12} />
        </button>
      )}
    </div>
  )
}

/** Removes the focus from the toast that contains an element. The toast layer then returns it to where it was before. */
export function giveBackFocus(element: Element) {
  const focused = document.activeElement
  if (focused instanceof HTMLElement && element.closest('[data-sonner-toaster]')?.contains(focused)) focused.blur()
}

export const drawnToastWords = (words: ToastWords): ReactNode => (typeof words === 'function' ? words() : words)

const LONGEST_NAME = 60
const [NAME_START, NAME_END] = [36, 20]

/** Shortens long names in a title, to leave space for the rest of the message. */
export function withShortNames(title: ReactNode): ReactNode {
  if (typeof title !== 'string') return title
  return title.replace(/“([^”]+)”/g, (quoted, name: string) => {
    const letters = graphemes(name)
    if (letters.length <= LONGEST_NAME) return quoted
    return `“${letters.slice(0, NAME_START).join('')}…${letters.slice(-NAME_END).join('')}”`
  })
}

/** The text of an error's cause, which is only shown in developer mode. */
export const DeveloperDetail = ({ children }: { children: string }) => (
  <span className="mt-1 flex gap-1.5 font-mono text-xs text-developer">
    <SquareTerminal className="mt-0.5 shrink-0" size={12} />
    <span className="line-clamp-6 min-w-0 break-all">{children}</span>
  </span>
)
