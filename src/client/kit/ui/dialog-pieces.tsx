// The panel of dialogs and alert dialogs and its parts. The two only differ in their names and in how much they dim the window.
import { Dialog as Primitive } from '@base-ui/react/dialog'
import { useContext, useRef, type ComponentProps, type KeyboardEvent as ReactKeyboardEvent } from 'react'
import { useAppZoomStyle } from '../hooks/use-app-zoom-style.ts'
import { useDimmedFrame } from '../hooks/browser-frame.ts'
import { useCoversGuests } from '../hooks/use-covers-guests.ts'
import { usePortalContainer } from '../hooks/use-portal-container.ts'
import { cn } from '../tools/cn.ts'
import { DialogWindowContext, useDialogWindowHold, useKeyboardBack, usePanelListeners } from './dialog-window.tsx'
import { openness, withAttributes, type PartProps } from './primitive.tsx'

const FADES = 'transition-opacity data-ending-style:opacity-0 data-starting-style:opacity-0'

type ContentProps = PartProps<typeof Primitive.Popup> & {
  /** A length such as "32rem". The panel never gets larger than the window. */
  maxWidth?: string
  maxHeight?: string
  /** Preventing its default keeps the dialog open. */
  onEscapeKeyDown?: (event: KeyboardEvent) => void
  /** Called when the closing animation has ended. */
  onExitComplete?: () => void
}

export function createDialogPieces(slot: 'dialog' | 'alert-dialog', overlayClass: string) {
  const Portal = ({ container, ...props }: Omit<PartProps<typeof Primitive.Portal>, 'container'> & { container?: HTMLElement | null }) => (
    <Primitive.Portal
      data-slot={`${slot}-portal`}
      // Keeps what was typed into the dialog until its tab is active again.
      keepMounted={useContext(DialogWindowContext)?.hasWaited}
      {...props}
      container={usePortalContainer(container)}
    />
  )

  function Overlay({ className, ...props }: PartProps<typeof Primitive.Backdrop>) {
    const dialog = useContext(DialogWindowContext)
    const isWaiting = dialog?.open && !dialog.isShown
    // This includes the closing animation.
    useCoversGuests(!isWaiting)
    const shade = useRef<HTMLDivElement>(null)
    useDimmedFrame(shade, dialog?.isShown ?? true)
    return (
      <Primitive.Backdrop
        data-slot={`${slot}-overlay`}
        forceRender
        ref={shade}
        {...props}
        className={cn('fixed inset-0 z-50', FADES, overlayClass, className)}
        render={withAttributes(<div />, openness)}
      />
    )
  }

  function Content({ className, maxHeight, maxWidth = '26rem', onEscapeKeyDown, onExitComplete, style, ...props }: ContentProps) {
    useDialogWindowHold(onEscapeKeyDown)
    usePanelListeners({ onEscapeKeyDown, onExitComplete })
    const room = useRef<HTMLDivElement>(null)
    useKeyboardBack(room)
    return (
      <Portal>
        <Overlay />
        {/* Measures the space in the window in the panel's own pixels, at any zoom level. */}
        <Primitive.Viewport
          className="@container fixed inset-0 z-50 grid place-items-center p-6"
          onKeyDown={stayInside}
          ref={room}
          style={useAppZoomStyle()}
        >
          <Primitive.Popup
            data-slot={`${slot}-content`}
            initialFocus={() => longText(room.current) ?? true}
            {...props}
            className={cn(
              'relative grid max-h-full w-full gap-5 overflow-y-auto overscroll-contain rounded-2xl bg-popover p-6 text-popover-foreground shadow-lg outline-none',
              'has-data-dialog-body:flex has-data-dialog-body:flex-col',
              // The focus ring of a scrolling body. It is on the panel, because the faded ends of the body would cut it.
              'has-[[data-dialog-body]:focus-visible]:outline-3 has-[[data-dialog-body]:focus-visible]:outline-solid has-[[data-dialog-body]:focus-visible]:outline-ring/50',
              FADES,
              className,
            )}
            render={withAttributes(<div />, openness)}
            style={{ maxWidth, maxHeight: maxHeight && `min(${maxHeight}, 100%)`, ...style }}
          />
        </Primitive.Viewport>
      </Portal>
    )
  }

  const Header = ({ className, ...props }: ComponentProps<'div'>) => (
    <div
      data-slot={`${slot}-header`}
      {...props}
      className={cn('flex min-w-0 flex-col gap-1 text-center wrap-anywhere @[40rem]:text-left', className)}
    />
  )

  const Title = ({ className, ...props }: PartProps<typeof Primitive.Title>) => (
    <Primitive.Title data-slot={`${slot}-title`} {...props} className={cn('text-lg font-semibold', className)} />
  )

  const Description = ({ className, ...props }: PartProps<typeof Primitive.Description>) => (
    <Primitive.Description
      data-slot={`${slot}-description`}
      {...props}
      className={cn('text-base text-pretty text-muted-foreground', className)}
    />
  )

  /** Scrolls if the panel can't get any higher. What is above and below it stays in view. */
  const Body = ({ className, ...props }: ComponentProps<'div'>) => (
    <div
      data-dialog-body=""
      data-slot={`${slot}-body`}
      {...props}
      className={cn('-mx-6 -my-1 min-h-0 scroll-fade overflow-y-auto overscroll-contain px-6 py-1 outline-none', className)}
    />
  )

  const Footer = ({ className, ...props }: ComponentProps<'div'>) => (
    <div
      data-slot={`${slot}-footer`}
      {...props}
      className={cn('flex flex-col-reverse gap-2 @[40rem]:flex-row @[40rem]:justify-end', className)}
    />
  )

  return { Portal, Overlay, Content, Header, Title, Description, Body, Footer }
}

/**
 * At either end of the panel, the focus moves to the other end a frame later. Pressing Tab before that would lead outside of the dialog.
 */
function stayInside(event: ReactKeyboardEvent): void {
  const { currentTarget, key, target } = event
  const isBetween = target instanceof Element && target.hasAttribute('data-base-ui-focus-guard') && currentTarget.contains(target)
  if (key === 'Tab' && isBetween) event.preventDefault()
}

/** The body of a dialog that only contains a long text. With the focus, it can be scrolled with the keyboard. */
function longText(room: HTMLElement | null): HTMLElement | undefined {
  const body = room?.querySelector<HTMLElement>('[data-dialog-body]')
  const isLong = body && body.scrollHeight > body.clientHeight && !body.querySelector('a, button, input, select, textarea, [tabindex]')
  return isLong ? body : undefined
}
