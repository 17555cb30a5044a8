import { Plus } from 'lucide-react'
import type { CatalogMark } from '../../../../shared/apps/categories.ts'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { GlyphButton } from '../../../kit/ui/glyph-button.tsx'
import { waitingLine } from '../waiting-line.ts'
import { Tile } from './tile.tsx'

type AccountTilesProps = {
  /** The workspace's apps of this service. */
  apps: readonly ListedApp[]
  entry: CatalogMark
  isConnecting?: boolean
  onOpen: (slug: string) => void
  onConnectAnother: () => void
}

/** A service that the workspace already uses: each of its accounts, and a button to connect another. */
export function AccountTiles({ apps, entry, isConnecting, onConnectAnother, onOpen }: AccountTilesProps) {
  const site = `https://${entry.domain}`
  return (
    <>
      {apps.map((app) => (
        <OwnAppTile app={{ ...app, icon: app.icon ?? entry.icon, site: app.site ?? site }} key={app.slug} onOpen={onOpen} />
      ))}
      <Tile
        icon={entry.icon}
        key={`${entry.slug}:another`}
        line="Connect another account"
        name={entry.name}
        onOpen={() => !isConnecting && onConnectAnother()}
        site={site}
      >
        <GlyphButton
          aria-label={`Connect another ${entry.name} account`}
          className="h-7 px-2"
          disabled={isConnecting}
          onClick={onConnectAnother}
          size="sm"
        >
          Connect
        </GlyphButton>
      </Tile>
    </>
  )
}

/** One of the workspace's own apps among the search results. */
export const OwnAppTile = ({ app, onOpen }: { app: ListedApp; onOpen: (slug: string) => void }) => (
  <Tile
    icon={app.icon}
    line={app.status === 'connected' ? (app.account ?? 'In your apps') : waitingLine(app)}
    name={app.name}
    onOpen={() => onOpen(app.slug)}
    site={app.site}
    target={app.slug}
  >
    <Button aria-label={`Open ${app.name}`} onClick={() => onOpen(app.slug)} size="xs" type="button" variant="outline">
      Open
    </Button>
  </Tile>
)

type UnlistedTileProps = {
  name: string
  /** Nothing in the directory matches the search. */
  isOnlyOne: boolean
  onConnect: () => void
}

/** A service that isn't in the directory. Connecting it is left to the agent. */
export const UnlistedTile = ({ isOnlyOne, name, onConnect }: UnlistedTileProps) => (
  <li
    className={cn(
      'flex h-15 min-w-0 items-center gap-3 rounded-xl border border-dashed border-input px-3 text-muted-foreground',
      isOnlyOne && 'col-span-full',
    )}
  >
    <span className="grid size-9 flex-none place-items-center rounded-[9px] bg-muted">
      <Plus size={16} />
    </span>
    <span className="min-w-0 flex-1">
      <span className="block truncate text-sm font-medium text-foreground">
        {isOnlyOne ? `“${name}” isn’t listed` : `Connect “${name}” anyway`}
      </span>
      <span className="block truncate text-xs">Tesselwick will figure out how to connect it for you.</span>
    </span>
    <GlyphButton className="h-7 flex-none px-2 text-foreground" onClick={onConnect} size="sm">
      Connect
    </GlyphButton>
  </li>
)
