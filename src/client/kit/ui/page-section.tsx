/*
 * Lays out a section with an optional heading, description and action above its children, and
 * names the section after its heading for assistive technology.
 */
import { useId, type ComponentProps, type ReactNode } from 'react'
import { cn } from '../tools/cn.ts'

/**
 * The native `title` is a string shown as a tooltip. It is omitted so that `title` can be any
 * node.
 */
type PageSectionProps = Omit<ComponentProps<'section'>, 'title'> & { title?: ReactNode; description?: ReactNode; action?: ReactNode }

/** A titled section of a page. There can be one action at the end of its heading. */
export function PageSection({ action, children, className, description, title, ...props }: PageSectionProps) {
  const titleId = useId()
  // The label is set only with a title, since it would otherwise point to an empty or absent
  // heading. A description alone doesn't bring up the header.
  return (
    <section aria-labelledby={title ? titleId : undefined} data-slot="page-section" {...props} className={cn('grid gap-2', className)}>
      {(title || action) && (
        <header className="flex items-end gap-4">
          <div className="min-w-0 flex-1">
            <h2 className="text-sm font-semibold" id={titleId}>
              {title}
            </h2>
            {description && <p className="text-xs text-muted-foreground">{description}</p>}
          </div>
          {action}
        </header>
      )}
      {children}
    </section>
  )
}
