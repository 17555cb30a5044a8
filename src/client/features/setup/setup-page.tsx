import { useId, type ReactNode } from 'react'
import { cn } from '../../kit/tools/cn.ts'

type SetupPageProps = {
  /** A picture or an icon above the title. */
  hero?: ReactNode
  title: string
  /** One or two sentences under the title. */
  subtitle?: ReactNode
  children?: ReactNode
  /** Shown at the bottom of the page. */
  footer?: ReactNode
  /** By default, the content starts at the top, so that it can grow without moving. */
  align?: 'center'
  className?: string
}

/** A page of setup. The footer stays in place while the column above it scrolls. */
export function SetupPage({ align, children, className, footer, hero, subtitle, title }: SetupPageProps) {
  const heading = useId()
  return (
    <>
      <main
        aria-labelledby={heading}
        className="scroll-fade flex min-h-0 w-full flex-1 flex-col items-center overflow-x-clip overflow-y-auto px-6 [container-type:size]"
      >
        <div
          className={cn(
            'flex w-full max-w-[35rem] flex-col py-4',
            align === 'center' ? 'my-auto' : 'mt-[min(6rem,12cqh)] mb-auto',
            className,
          )}
        >
          {hero && (
            <div className="mb-7 self-center [@container(max-height:28rem)]:[zoom:0.7] [@container(max-height:22rem)]:hidden">{hero}</div>
          )}
          <div className="flex flex-col" data-setup-words>
            <h1 className="text-center text-xl font-semibold text-balance" id={heading}>
              {title}
            </h1>
            {subtitle && <p className="mx-auto mt-1.5 max-w-[29rem] text-center text-base text-balance text-soft-foreground">{subtitle}</p>}
            {children && <div className="mt-7 flex flex-col">{children}</div>}
          </div>
        </div>
      </main>
      {footer && (
        <footer className="w-full flex-none" data-setup-footer>
          {footer}
        </footer>
      )}
    </>
  )
}
