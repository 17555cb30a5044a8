/*
 * Finds apps by typed text and draws each match on several backgrounds and in every named icon
 * size. The text becomes a query, the query filters the apps, and the status line and the drawn
 * matches both come from that one result. Only the typed text is state, so nothing has to be kept
 * in step with it.
 */
import { useState } from 'react'
import { AppChipIcon } from '../../../../common/links/app-link-icon.tsx'
import { ChipBody, INLINE_CHIP_CLASS_NAME } from '../../../../common/links/chip.tsx'
import { Input } from '../../../../kit/ui/input.tsx'
import { AppIcon } from '../../../../features/apps/app-icon.tsx'
import type { NamedApp } from '../../../../features/apps/apps-by-slug.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { findApps, foundLine, MAX_FOUND, queryOf } from './find-apps.ts'
import { Labeled, Surface } from './surface.tsx'

/**
 * `className` goes on the pill around icon and name, or, when `isChip` is set, on the wrapper of a
 * chat chip.
 */
type Ground = { label: string; className: string; isChip?: boolean }

/**
 * Labels serve as React keys and must differ. The last entry sets a text size instead of a
 * background, since the chip brings its own look.
 */
const GROUNDS: readonly Ground[] = [
  { label: 'Page', className: 'bg-background' },
  { label: 'Card', className: 'bg-card' },
  { label: 'Bar', className: 'bg-shell' },
  { label: 'Menu', className: 'bg-popover' },
  { label: 'Lit row', className: 'bg-accent' },
  { label: 'Selected', className: 'bg-brand-soft' },
  { label: 'Chip', className: 'text-base', isChip: true },
]

/** The named sizes. `default` is the size without a name. */
const APP_ICON_SIZES = { sm: 'sm', default: undefined, lg: 'lg', xl: 'xl' } as const

export function AppSearch({ all }: { all: readonly NamedApp[] }) {
  // Kept exactly as typed, because it is also the value of the input.
  const [typed, setTyped] = useState('')
  const query = queryOf(typed)
  // Holds every match. The cut to `MAX_FOUND` comes only when drawing, so the status line counts
  // matches that are not drawn too.
  const found = findApps(all, query)
  return (
    <Surface id="app-search">
      <div className="flex w-full items-center gap-3">
        <Input
          aria-label="Find an app"
          className="w-64"
          onChange={({ currentTarget }) => setTyped(currentTarget.value)}
          placeholder="Find an app"
          value={typed}
        />
        <p className="text-muted-foreground" role="status">
          {foundLine({ found: found.length, query, total: all.length })}
        </p>
      </div>
      {found.slice(0, MAX_FOUND).map((app) => (
        <FoundApp app={app} key={app.slug} />
      ))}
    </Surface>
  )
}

/**
 * The sizes are drawn in the order of their object. For `default` the label is the key while the
 * size passed on is undefined, which shows the icon as it looks when no size is given.
 */
const FoundApp = ({ app }: { app: NamedApp }) => (
  <section className="grid w-full gap-3 border-t border-border pt-3">
    <h4 className="flex items-baseline gap-2 font-medium">
      {app.name}
      <code className="font-mono text-xs font-normal text-muted-foreground">{app.slug}</code>
    </h4>
    <div className="flex flex-wrap items-end gap-4">
      {GROUNDS.map(({ className, isChip, label }) => (
        <Labeled key={label} label={label}>
          {isChip ? (
            <AppChip app={app} className={className} />
          ) : (
            <span className={cn('flex h-7 items-center gap-1.5 rounded-full border border-border pr-2.5 pl-1.5', className)}>
              <AppIcon icon={app.icon} name={app.name} site={app.site} size="sm" />
              <span className="max-w-20 truncate">{app.name}</span>
            </span>
          )}
        </Labeled>
      ))}
    </div>
    <div className="flex flex-wrap items-end gap-4">
      {Object.entries(APP_ICON_SIZES).map(([name, size]) => (
        <Labeled key={name} label={name}>
          <AppIcon icon={app.icon} name={app.name} site={app.site} size={size} />
        </Labeled>
      ))}
    </div>
  </section>
)

/** An app in the text of a chat. */
const AppChip = ({ app, className }: { app: NamedApp; className?: string }) => (
  <span className={className}>
    <span className={INLINE_CHIP_CLASS_NAME}>
      <ChipBody icon={<AppChipIcon slug={app.slug} />}>{app.name}</ChipBody>
    </span>
  </span>
)
