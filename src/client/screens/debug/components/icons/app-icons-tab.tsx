/*
 * Shows how app icons look in the places that draw them: cards, headings, chat, menus and buttons.
 * A row of toggles decides which apps are drawn, and every surface here repeats its sample for
 * each picked app through one helper. The search at the end works apart from that choice and
 * receives the full list of apps. Most samples are plain markup styled like the real thing, mixed
 * with a few real components such as the tool card and the app menu row.
 */
import { useState, type ReactNode } from 'react'
import { AppMenuRow } from '../../../../features/chat/composer/slash-menu/rows.tsx'
import { ToolCardSection } from '../../../../features/chat/tool-cards/tool-card/tool-card-section.tsx'
import { ToolCard } from '../../../../features/chat/tool-cards/tool-card/tool-card.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { AppIcon } from '../../../../features/apps/app-icon.tsx'
import { useNamedApps, type NamedApp } from '../../../../features/apps/apps-by-slug.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { AppSearch } from './app-search.tsx'
import { SectionTitle, Surface } from './surface.tsx'

/**
 * An upper limit: with fewer named apps, `slice` simply offers them all.
 */
const OFFERED = 16
/**
 * Taken from the front of the offered apps, so it has no effect beyond `OFFERED`.
 */
const PICKED_AT_FIRST = 4
/** The maximum height of a folded card in a chat. */
const FOLDED_PX = 320

/**
 * The sizes that have a name. Leaving `size` out is a case of its own, used by the app cards and
 * the connect card.
 */
type Size = 'lg' | 'sm' | 'xl'
const Icon = ({ app: { icon, name, site }, className, size }: { app: NamedApp; className?: string; size?: Size }) => (
  <AppIcon className={className} icon={icon} name={name} site={site} size={size} />
)

/** A click removes an app, or adds it at the end. */
export const toggledSlug = (picked: readonly string[], slug: string): readonly string[] =>
  picked.includes(slug) ? picked.filter((one) => one !== slug) : [...picked, slug]

export function AppIconsTab() {
  const all = useNamedApps()
  const offered = all.slice(0, OFFERED)
  // Undefined means nobody has clicked yet, which differs from an empty array, where every app has
  // been switched off.
  const [chosen, setChosen] = useState<readonly string[]>()
  // Worked out on each render until the first click, so the defaults follow the app list if it
  // changes. After a click the stored choice wins, even when it is empty.
  const picked = chosen ?? offered.slice(0, PICKED_AT_FIRST).map(({ slug }) => slug)
  // Looks slugs up in the order they were picked, not in list order. A slug with no matching app
  // yields an empty array, which `flatMap` drops, so the samples never receive an undefined app.
  const apps = picked.flatMap((slug) => all.find((app) => app.slug === slug) ?? [])
  // Repeats a sample for every picked app. The wrapper carries the key, so callers needn't set one
  // and may return a fragment, as the buttons do. Its `contents` class gives it no box, which
  // leaves the samples to be laid out directly by the surface or menu around them.
  const each = (draw: (app: NamedApp, index: number) => ReactNode) =>
    apps.map((app, index) => (
      <div className="contents" key={app.slug}>
        {draw(app, index)}
      </div>
    ))

  return (
    <>
      <section className="grid gap-3">
        <SectionTitle>Apps to draw</SectionTitle>
        <div className="flex flex-wrap gap-2">
          {offered.map((app) => {
            // Read from `picked` rather than `chosen`, so the default apps show as pressed before
            // any click.
            const isPicked = picked.includes(app.slug)
            // The click also starts from `picked`, so the first one edits the defaults instead of
            // an empty list. With a, b, c and d picked, clicking b leaves a, c, d, and clicking it
            // again gives a, c, d, b: the app returns at the end of every surface.
            return (
              <button
                aria-pressed={isPicked}
                className={cn(
                  'flex h-7 items-center gap-1.5 rounded-full border pr-2.5 pl-1.5',
                  isPicked ? 'border-brand bg-brand-soft' : 'border-border hover:bg-accent',
                )}
                key={app.slug}
                onClick={() => setChosen(toggledSlug(picked, app.slug))}
                type="button"
              >
                <Icon app={app} size="sm" />
                {app.name}
              </button>
            )
          })}
        </div>
      </section>
      <SectionTitle>Where they are drawn</SectionTitle>
      <Surface id="app-cards" source="window/apps/home">
        {each((app) => (
          <span className="flex h-18 w-64 items-center gap-3 rounded-xl bg-card px-4 shadow-sm">
            <Icon app={app} />
            <span className="truncate font-medium">{app.name}</span>
          </span>
        ))}
        {each((app) => (
          <span className="group grid w-24 justify-items-center gap-2 text-center text-xs">
            <Icon app={app} className="transition-shadow group-hover:shadow-md" size="xl" />
            <span className="w-full truncate">{app.name}</span>
          </span>
        ))}
      </Surface>
      <Surface id="app-heading" source="window/apps/page">
        {each((app) => (
          <span className="flex items-center gap-3 text-xl font-semibold">
            <Icon app={app} size="lg" />
            {app.name}
          </span>
        ))}
      </Surface>
      <Surface id="app-in-chat" source="message-part/cards/connect-app-card">
        {each((app) => (
          <ToolCard className="w-72">
            <ToolCardSection collapsedHeight={FOLDED_PX}>
              <div className="flex items-center gap-3 px-3.5 py-2.5">
                <Icon app={app} />
                Connect {app.name}
              </div>
            </ToolCardSection>
          </ToolCard>
        ))}
        {each((app) => (
          <span className="flex h-7 items-center gap-1.5 rounded-md bg-accent px-2">
            <Icon app={app} className="size-3.5 rounded-[4px] text-2xs [&>*]:size-2.5" size="sm" />
            {app.name}
          </span>
        ))}
      </Surface>
      <Surface id="app-menus" source="composer/slash-menu/rows">
        <MenuOf>
          {each((app, index) => (
            <MenuRow isLit={index === 0}>
              <Icon app={app} size="sm" />
              {app.name}
            </MenuRow>
          ))}
        </MenuOf>
        <MenuOf>
          {each((app, index) => (
            <MenuRow isLit={index === 0}>
              <AppMenuRow app={app} />
            </MenuRow>
          ))}
        </MenuOf>
      </Surface>
      <Surface id="app-buttons" source="ui/button">
        {each((app) => (
          <>
            <button className="flex h-9 items-center gap-2 rounded-md border border-border px-3 hover:bg-accent" type="button">
              <Icon app={app} size="sm" />
              Open {app.name}
            </button>
            <Button size="sm" type="button">
              <Icon app={app} size="sm" />
              Open {app.name}
            </Button>
          </>
        ))}
      </Surface>
      <AppSearch all={all} />
    </>
  )
}

/**
 * A still picture of an open menu, without focus or keyboard handling.
 */
const MenuOf = ({ children }: { children: ReactNode }) => <div className="w-64 rounded-lg bg-popover p-1 shadow-float-sm">{children}</div>
/**
 * `isLit` paints the row as if it were highlighted. The callers light index 0, so each menu shows
 * one lit row beside the plain ones.
 */
const MenuRow = ({ children, isLit }: { children: ReactNode; isLit: boolean }) => (
  <div className={cn('flex h-7 items-center gap-2 rounded-sm px-2', isLit && 'bg-accent')}>{children}</div>
)
