import { useQuery } from '@tanstack/react-query'
import { Search, X } from 'lucide-react'
import { type ReactNode, type RefObject, useState } from 'react'
import { APP_CATEGORIES, type CatalogMark } from '../../../../shared/apps/categories.ts'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Delayed } from '../../../kit/ui/delayed.tsx'
import { InputGroup, InputGroupAddon, InputGroupButton, InputGroupInput } from '../../../kit/ui/input-group.tsx'
import { PageSection } from '../../../kit/ui/page-section.tsx'
import { useAskInDraft, useConnectFromDirectory } from '../menus/use-connect-from-directory.ts'
import { useDebouncedValue } from '../use-debounced-value.ts'
import { WorkingButton } from '../../../kit/ui/working-button.tsx'
import { AccountTiles, OwnAppTile, UnlistedTile } from './account-tiles.tsx'
import { TileSkeletons } from './marks.tsx'
import { ownMatches } from './own-matches.ts'
import { Tile, TileGrid } from './tile.tsx'

/** How long after the last key press the search starts. */
const SEARCH_AFTER_MS = 150

type FindAppProps = {
  apps: readonly ListedApp[]
  /** Undefined until it has loaded. */
  directory?: readonly CatalogMark[]
  field: RefObject<HTMLInputElement | null>
  onOpenApp: (slug: string) => void
}

/** The directory of services, by category or by search. */
export function FindApp({ apps, directory, field, onOpenApp }: FindAppProps) {
  const [typed, setTyped] = useState('')
  const words = useDebouncedValue(typed.trim(), SEARCH_AFTER_MS)
  const { connect, isConnecting } = useConnectFromDirectory()
  const ask = useAskInDraft()
  const { data: fitting, isPlaceholderData: areOfEarlierWords } = useQuery({
    ...rpcClient.apps.searchCatalog.queryOptions({ input: { typed: words } }),
    enabled: words !== '',
    placeholderData: (before) => before,
  })
  const own = words && fitting ? ownMatches(words, apps, fitting) : []
  const meant = useMeantServices(words, fitting?.length === 0 && !areOfEarlierWords && !own.length)
  const found = fitting?.length ? fitting : fitting && meant
  const appsOf = ({ slug }: CatalogMark) => apps.filter(({ service }) => service === slug)

  const catalogTile = (entry: CatalogMark) => (
    <Tile
      icon={entry.icon}
      key={entry.slug}
      line={entry.tagline.replace(/\.$/, '')}
      name={entry.name}
      onOpen={() => onOpenApp(entry.slug)}
      site={`https://${entry.domain}`}
      target={entry.slug}
    >
      <WorkingButton
        aria-label={`Connect ${entry.name}`}
        className="h-7 px-2.5"
        isWorking={isConnecting}
        onClick={() => connect(entry)}
        size="xs"
        variant="secondary"
      >
        Connect
      </WorkingButton>
    </Tile>
  )

  return (
    <PageSection
      action={
        <InputGroup className="h-7 w-64 max-w-full rounded-sm">
          <InputGroupAddon className="pl-2">
            <Search size={14} />
          </InputGroupAddon>
          <InputGroupInput
            aria-label="Search the directory of apps"
            className="px-2"
            maxLength={200}
            onChange={({ target }) => setTyped(target.value)}
            onKeyDown={(event) => {
              if (event.key !== 'Escape' || !typed || event.nativeEvent.isComposing) return
              event.stopPropagation()
              setTyped('')
            }}
            placeholder={directory ? `Search ${directory.length} apps` : 'Search apps'}
            ref={field}
            spellCheck={false}
            value={typed}
          />
          {typed && (
            <InputGroupButton
              aria-label="Clear search"
              className="mr-0.5"
              onClick={() => {
                setTyped('')
                field.current?.focus()
              }}
              size="icon-xs"
            >
              <X size={14} />
            </InputGroupButton>
          )}
        </InputGroup>
      }
      className="gap-3 [&>header]:flex-wrap [&>header]:items-center [&>header]:gap-y-2 [&>header>:first-child]:min-w-24"
      title="Find an app"
    >
      {words && typed.trim() ? (
        <div className="grid min-w-0 gap-5">
          {own.length > 0 && (
            <section className="grid min-w-0 gap-2">
              <h3 className="text-xs font-medium text-muted-foreground">Your apps</h3>
              <TileGrid label="Apps you have">
                {own.map((app) => (
                  <OwnAppTile app={app} key={app.slug} onOpen={onOpenApp} />
                ))}
              </TileGrid>
            </section>
          )}
          <TileGrid label="Found apps">
            {found?.map((entry) => {
              const accounts = appsOf(entry)
              if (!accounts.length) return catalogTile(entry)
              return (
                <AccountTiles
                  apps={accounts}
                  entry={entry}
                  isConnecting={isConnecting}
                  key={entry.slug}
                  onConnectAnother={() => connect(entry, { another: true })}
                  onOpen={onOpenApp}
                />
              )
            })}
            {found && <UnlistedTile isOnlyOne={!found.length} name={words} onConnect={() => ask(`Connect ${words}`)} />}
          </TileGrid>
        </div>
      ) : directory ? (
        <div className="grid min-w-0 gap-5">
          <CategoryGroups entries={directory.filter((entry) => !appsOf(entry).length)} renderTile={catalogTile} />
        </div>
      ) : (
        <Delayed>
          <TileGrid>
            <TileSkeletons />
          </TileGrid>
        </Delayed>
      )}
    </PageSection>
  )
}

type CategoryGroupsProps = { entries: readonly CatalogMark[]; renderTile: (entry: CatalogMark) => ReactNode }

/** Groups services by category, and keeps their order. */
const CategoryGroups = ({ entries, renderTile }: CategoryGroupsProps) =>
  APP_CATEGORIES.map(({ id, label }) => {
    const own = entries.filter(({ category }) => category === id)
    return (
      own.length > 0 && (
        <section className="grid min-w-0 gap-2" key={id}>
          <h3 className="text-xs font-medium text-muted-foreground">{label}</h3>
          <TileGrid label={label}>{own.map(renderTile)}</TileGrid>
        </section>
      )
    )
  })

/** How long typing must pause before a model is asked about the words. */
const REST_MS = 600

/** Services that the person may mean when nothing matches their words. A model suggests them, if one is available. */
function useMeantServices(words: string, fitNone: boolean): readonly CatalogMark[] {
  const rested = useDebouncedValue(words, REST_MS)
  const { data = [] } = useQuery({
    ...rpcClient.apps.searchCatalogByMeaning.queryOptions({ input: { typed: words } }),
    enabled: fitNone && words !== '' && rested === words,
    retry: false,
    staleTime: Infinity,
  })
  return fitNone ? data : []
}
