import type { ReactNode } from 'react'
import { appHref } from '../../../../shared/screen-routes.ts'
import { useGesturesFor } from '../../../common/files/open/use-gestures-for.ts'
import { AppIcon } from '../app-icon.tsx'

type TileProps = {
  icon?: string
  name: string
  line: string
  site?: string
  /** The app whose page the tile opens. */
  target?: string
  onOpen: () => void
  /** The controls at the end of the tile. */
  children?: ReactNode
}

/** A tile for a service, or for an account of one. */
export function Tile({ children, icon, line, name, onOpen, site, target }: TileProps) {
  const gesturesFor = useGesturesFor()
  const gestures = target === undefined ? undefined : gesturesFor({ kind: 'screen', href: appHref(target) })
  return (
    <li className="flex h-15 min-w-0 items-center gap-2 rounded-xl bg-card pr-3 shadow-sm has-[>button:first-child:hover]:bg-[color-mix(in_oklab,var(--card),var(--foreground)_2%)]">
      <button
        className="flex h-full min-w-0 flex-1 items-center gap-3 rounded-xl pl-3 text-left select-none"
        type="button"
        {...(gestures ? { ...gestures.opening(onOpen), onContextMenu: gestures.onContextMenu } : { onClick: onOpen })}
      >
        <AppIcon icon={icon} name={name} site={site} />
        <span className="min-w-0 flex-1">
          <span className="block truncate text-sm font-medium" dir="auto">
            {name}
          </span>
          <span className="block truncate text-xs text-muted-foreground">{line}</span>
        </span>
      </button>
      {children}
    </li>
  )
}

/** One column, or two if there is room. */
export const TileGrid = ({ children, label }: { children: ReactNode; label?: string }) => (
  <ul aria-label={label} className="grid grid-cols-[minmax(0,1fr)] gap-2 @2xl:grid-cols-[repeat(2,minmax(0,1fr))]">
    {children}
  </ul>
)
