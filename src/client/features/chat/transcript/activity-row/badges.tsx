/*
 * Draws a row's small icons for apps and sites, followed by words for destructive calls and a
 * count of the sites left out. The keys present at the first render are remembered, and a badge
 * whose key isn't among them gets the entry transition.
 */
import { useState, type ReactNode } from 'react'
import { destructiveCalls } from '@tesselwick/workspace/lib/transcript/step-lines.ts'
import type { TurnStep } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { AppChipIcon } from '../../../../common/links/app-link-icon.tsx'
import { Favicon } from '../../../../common/links/site-icon.tsx'

/**
 * With six sites, four icons appear and then "+2". Apps have no such limit.
 */
const SITES_SHOWN = 4

type BadgesProps = {
  apps: readonly string[]
  sites: readonly string[]
  /** Steps whose destructive calls are described in words. */
  steps?: readonly TurnStep[]
}

/** The apps and sites that a row's steps have used. New ones slide in at the end. */
export function Badges({ apps, sites, steps = [] }: BadgesProps) {
  const shown = sites.slice(0, SITES_SHOWN)
  // The prefixes keep an app and a site with the same text apart, both as React keys and in the
  // set below.
  const keys = [...apps.map((slug) => `app:${slug}`), ...shown.map((host) => `site:${host}`)]
  // Never updated after mounting. If the row starts empty, the set is empty too, and badges that
  // come later all slide in.
  const [first] = useState<ReadonlySet<string>>(() => new Set(keys))
  const acts = destructiveCalls(steps)
  // Must stay below the hook. Destructive calls alone are enough to show the row's words without
  // an icon.
  if (!keys.length && !acts.length) return null
  const more = sites.length - shown.length
  return (
    <span className="flex shrink-0 items-center gap-0.5">
      {apps.map((slug) => (
        <Badge isLate={!first.has(`app:${slug}`)} key={`app:${slug}`}>
          <span className="grid size-3.5 place-items-center text-[13px] text-muted-foreground">
            <AppChipIcon slug={slug} />
          </span>
        </Badge>
      ))}
      {shown.map((host) => (
        <Badge isLate={!first.has(`site:${host}`)} key={`site:${host}`}>
          <Favicon className="size-3.5" url={`https://${host}`} />
        </Badge>
      ))}
      {acts.length > 0 && <span className="ml-1 text-xs text-soft-foreground tabular-nums">{acts.join(' · ')}</span>}
      {more > 0 && <span className="ml-0.5 text-xs text-muted-foreground tabular-nums">+{more}</span>}
    </span>
  )
}

/**
 * The starting styles apply only when the element first appears, so a late badge moves once and
 * later renders leave it still.
 */
const Badge = ({ children, isLate }: { children: ReactNode; isLate: boolean }) => (
  <span
    className={cn(
      'inline-flex',
      isLate && 'transition-[opacity,translate] duration-(--time-settle) ease-out starting:translate-x-1 starting:opacity-0',
    )}
  >
    {children}
  </span>
)
