import { Plus } from 'lucide-react'
import type { ReactNode, Ref } from 'react'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { appHref } from '../../../../shared/screen-routes.ts'
import { useGesturesFor } from '../../../common/files/open/use-gestures-for.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { Skeleton } from '../../../kit/ui/skeleton.tsx'
import { AppIcon } from '../app-icon.tsx'
import { AppContextMenu } from '../menus/app-menu.tsx'
import { waitingLine } from '../waiting-line.ts'

const MARK = 'grid w-full min-w-0 content-start justify-items-center gap-2 rounded-xl px-1 pt-2.5 pb-2 text-center text-sm select-none'

/** The grid of the workspace's apps. It is wider than the page's text, so that the icons line up with the text's edge. */
export const MarkGrid = ({ children }: { children: ReactNode }) => (
  <ul
    aria-label="Your apps"
    className="-mx-5 grid grid-cols-[repeat(auto-fill,6rem)] gap-1 @2xl:-mx-6 @2xl:grid-cols-[repeat(auto-fill,6.5rem)]"
  >
    {children}
  </ul>
)

type AppMarkProps = {
  app: ListedApp
  /** Whether the workspace has another account of the same service. */
  isOneOfSeveral: boolean
  onOpen: (slug: string) => void
}

export function AppMark({ app, isOneOfSeveral, onOpen }: AppMarkProps) {
  const gesturesFor = useGesturesFor()
  const { destinations, opening } = gesturesFor({ kind: 'screen', href: appHref(app.slug) })
  const needsPerson = app.status !== 'connected'
  return (
    <li className="min-w-0">
      <AppContextMenu {...app} opens={destinations}>
        <button
          className={cn(MARK, 'hover:bg-accent data-popup-open:bg-accent')}
          title={isOneOfSeveral && app.account ? `${app.name} · ${app.account}` : app.name}
          type="button"
          {...opening(() => onOpen(app.slug))}
        >
          <AppIcon icon={app.icon} name={app.name} site={app.site} size="xl" />
          <span className="w-full min-w-0">
            <span className="block truncate font-medium" dir="auto">
              {app.name}
            </span>
            {needsPerson ? (
              <span className="block text-xs text-balance text-warning-ink">{waitingLine(app)}</span>
            ) : (
              isOneOfSeveral && app.account && <span className="block truncate text-xs text-muted-foreground">{app.account}</span>
            )}
          </span>
        </button>
      </AppContextMenu>
    </li>
  )
}

/** The last item of the grid, which leads to the search for apps. */
export const AddAppMark = ({ onOpen, ref }: { onOpen: () => void; ref?: Ref<HTMLButtonElement> }) => (
  <li className="min-w-0">
    <button className={cn(MARK, 'text-muted-foreground hover:bg-accent')} onClick={onOpen} ref={ref} type="button">
      <span className="grid size-14 place-items-center rounded-[14px] border-[1.5px] border-dashed border-input">
        <Plus size={20} />
      </span>
      Add app
    </button>
  </li>
)

const MARKS_AWAITED = 4

export const MarkSkeletons = () =>
  Array.from({ length: MARKS_AWAITED }, (_, index) => (
    <li aria-hidden className={MARK} key={index}>
      <Skeleton className="size-14 rounded-[14px]" />
      <Skeleton className="my-1 h-2.5 w-14" />
    </li>
  ))

const SKELETONS_SHOWN = 6

export const TileSkeletons = ({ count = SKELETONS_SHOWN }: { count?: number }) =>
  Array.from({ length: count }, (_, index) => (
    <li aria-hidden className="flex h-15 items-center gap-3 rounded-xl bg-card px-3 shadow-sm" key={index}>
      <Skeleton className="size-9 rounded-[9px]" />
      <span className="grid gap-2">
        <Skeleton className="h-2.5 w-24" />
        <Skeleton className="h-2 w-40" />
      </span>
    </li>
  ))
