import { useLayoutEffect, useRef, type ReactNode } from 'react'

type SheetFrameProps = {
  children: ReactNode
  /** Two buttons go to opposite ends, a single one to the right. */
  footer?: ReactNode
}

/** One view of the sheet: its content above a bar of buttons. */
export function SheetFrame({ children, footer }: SheetFrameProps) {
  const view = useRef<HTMLDivElement>(null)
  // The button that led here is gone, and the focus with it.
  useLayoutEffect(() => {
    if (document.activeElement === document.body) view.current?.focus({ preventScroll: true })
  }, [])
  return (
    <div className="flex min-h-0 grow flex-col outline-none" ref={view} tabIndex={-1}>
      <div className="grid min-h-0 grow content-start gap-5 p-6">{children}</div>
      {footer && (
        <div className="flex shrink-0 items-center justify-between gap-2 border-t border-border px-6 py-4 *:only:ml-auto">{footer}</div>
      )}
    </div>
  )
}

export const SheetHead = ({ mark, subtitle, title }: { mark?: ReactNode; subtitle?: ReactNode; title: string }) => (
  <div className="grid justify-items-center gap-1 text-center">
    {mark && <div className="mb-2">{mark}</div>}
    <h2 className="text-lg font-semibold text-balance">{title}</h2>
    {subtitle && <p className="max-w-96 text-base text-balance text-muted-foreground">{subtitle}</p>}
  </div>
)
