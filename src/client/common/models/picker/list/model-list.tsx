/*
 * Shows the models to choose from, with a column of connections beside them if there are several.
 * The catalog gives the places and the chat's current entry; from these and the search text the
 * component derives one place, its rows and the highlighted row on each render. State holds only
 * what the person did: typed, turned to a place, unfolded the list or moved the highlight.
 * Undefined there means "use the default", so changing place or search resets the state that no
 * longer fits. If no rows result, a message explains why.
 */
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { useMemo, useState, type KeyboardEvent } from 'react'
import { openLogin } from '../../../modals/login-modal.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { rowsForConnection, searchConnections, type ModelListRow } from '../../lists/connections.ts'
import { bestResults, chatModels, placesOf, type PickerPlace } from '../../lists/places.ts'
import { noticeFor, type ModelNoticeAction } from '../../notice/model-notice.ts'
import { readModelStatus } from '../../notice/model-status.ts'
import { routedModel } from '../../notice/routed-model.ts'
import { AIProviderIcon } from '../../../providers/ai-provider-icon.tsx'
import { Command, CommandInput, CommandList } from '../../../../kit/ui/command.tsx'
import { useNoticeActions } from '../notice/use-notice-actions.ts'
import { useCatalog } from '../use-catalog.ts'
import { AddProviderButton, EmptyMessage, FailedConnection, MissingConnection, NoModelsYet, RetryButton } from './empty-messages.tsx'
import { ModelRows } from './model-rows.tsx'

/** More rows would slow down typing, and nobody reads them all. */
const MOST_FOUND = 100

type ModelListProps = {
  /** The chat's model: null where none is chosen, absent until that is known. */
  modelURI: AIGatewayModelURI | null | undefined
  /**
   * Called for a chosen row, and also handed to useNoticeActions.
   */
  onChoose: (uri: AIGatewayModelURI) => void
  onClose: () => void
}

/** The models to choose from, for one connection at a time. A search covers all connections. */
export function ModelList({ modelURI, onChoose, onClose }: ModelListProps) {
  const { catalog, hasFailed, retry } = useCatalog()
  const { act, asItStands } = useNoticeActions({ onChoose })
  const [search, setSearch] = useState('')
  // The id of the place that the person turned to. If that place disappears from the catalog, the
  // lookup below falls back to a default by itself.
  const [chosenPlace, setChosenPlace] = useState<string>()
  // Has three values: undefined lets the list decide, while true and false are the person's own
  // choice and win over it.
  const [unfolded, setUnfolded] = useState<boolean>()
  // The value of the highlighted row, which is a model's URI or the type of a row such as
  // "show-all".
  const [lit, setLit] = useState<string>()

  const models = useMemo(() => chatModels(catalog?.models ?? []), [catalog])
  // An empty object stands in until both the catalog and the model are known, so that both names
  // are simply undefined.
  const { connectionId, entry } = catalog && modelURI ? routedModel(catalog, modelURI) : {}
  const current = entry?.uri
  // The failure flag isn't passed on, because readModelStatus looks at it only when there is no
  // catalog.
  const notice = catalog && noticeFor(readModelStatus({ catalog, modelURI }))
  const places = catalog ? placesOf(catalog, notice && asItStands(notice), modelURI) : []
  // If no connection reaches the model, its own place is the one that tells what is missing.
  const own = places.find(({ id }) => id === connectionId) ?? places.find(({ kind }) => kind === 'missing')
  // In order: the person's choice, the chat's connection, the first one with models, and then
  // whatever comes first. It is undefined only if there are no places.
  const place = places.find(({ id }) => id === chosenPlace) ?? own ?? places.find(({ kind }) => kind === 'listed') ?? places.at(0)

  const placeId = place?.id
  const hasSeveral = places.length > 1

  const words = search.trim()
  const rows = useMemo((): ModelListRow[] => {
    // A search ignores the place and the folding. The connection is included in the results only
    // if there are several to tell apart.
    if (words) return bestResults(searchConnections({ models, query: words, withConnection: hasSeveral }), MOST_FOUND)
    if (placeId === undefined) return []
    const list = (showAll: boolean) => rowsForConnection({ connectionId: placeId, models, showAll })
    const folded = list(false)
    // If the short list doesn't contain the chosen model, show the full list.
    const isOut = current === entryIn(list(true), current) && entryIn(folded, current) === undefined
    // The check for undefined is needed because isOut is also true without a current model: both
    // of its lookups then give undefined. The person's choice comes first, so "Show fewer" works
    // even if it hides the chosen model.
    return (unfolded ?? (current !== undefined && isOut)) ? list(true) : folded
  }, [current, hasSeveral, models, placeId, unfolded, words])
  // Without a highlight of the person's own, it starts on the chat's model, or else on the first
  // row that isn't a heading.
  const litRow = lit ?? entryIn(rows, current) ?? valueOf(rows.find((row) => row.type !== 'header'))

  // Folding and highlight belong to the previous place's rows, so both return to their defaults.
  const turnTo = (id: string) => {
    setChosenPlace(id)
    setUnfolded(undefined)
    setLit(undefined)
  }
  // Search results cover all connections, so no single place would be the right one to mark.
  const isColumnShown = hasSeveral && !words
  const steer = (event: KeyboardEvent) => {
    const step = event.key === 'ArrowRight' ? 1 : event.key === 'ArrowLeft' ? -1 : 0
    // Tests the untrimmed text: even if only spaces were typed, the arrows must move the cursor in
    // the field. Composing text and key combinations are left alone too.
    if (!step || search || !isColumnShown || event.nativeEvent.isComposing || event.altKey || event.ctrlKey || event.metaKey) return
    event.preventDefault()
    // Wraps around at both ends. With three places, right from index 2 gives 3 % 3 = 0, and left
    // from index 0 gives -1, which `at` reads as the last one.
    const next = places.at((places.findIndex(({ id }) => id === placeId) + step) % places.length)
    if (next) turnTo(next.id)
  }

  const onAction = (action: ModelNoticeAction) => {
    // A connection that is turned on again shows its models in this list.
    if (action.kind !== 'enable') onClose()
    act(action)
  }
  const addProvider = () => openLogin()
  // While a connection is still being asked, this would be too early to say, so the list stays and
  // shows that it is loading.
  if (catalog && !places.length && !catalog.waiting.length) return <NoModelsYet onAddProvider={addProvider} />
  return (
    <Command
      className={cn('min-h-0', hasSeveral ? 'w-116' : 'w-76', (hasSeveral || models.length > 8) && 'h-96')}
      label="Models"
      onKeyDown={steer}
      onValueChange={setLit}
      shouldFilter={false}
      value={litRow ?? ''}
    >
      <CommandInput
        autoFocus
        onValueChange={(typed) => {
          // The old highlight may not be among the new results, so it starts again from the
          // default.
          setSearch(typed)
          setLit(undefined)
        }}
        placeholder="Search models"
        value={search}
      />
      <div className="flex min-h-0 flex-1">
        {isColumnShown && <Places onTurn={turnTo} places={places} shown={placeId} />}
        <CommandList className="max-h-none min-h-0 flex-1">
          <ModelRows
            current={current}
            onChoose={onChoose}
            onShowAll={(showAll) => {
              // An explicit false is stored when collapsing. Undefined would let the list unfold
              // again for a chosen model outside the short list.
              setUnfolded(showAll)
              // After collapsing the list, continue from that row.
              setLit(showAll ? undefined : 'show-all')
            }}
            rows={rows}
          />
          {!rows.length && (
            <div className="py-3" onKeyDown={keepEnter} role="presentation">
              {words ? (
                <EmptyMessage text={`No models match “${words}”`} />
              ) : hasFailed ? (
                <EmptyMessage text="Couldn’t load models">
                  <RetryButton onRetry={retry} />
                </EmptyMessage>
              ) : (
                <WithoutRows onAction={onAction} onRetry={retry} place={place} />
              )}
            </div>
          )}
        </CommandList>
      </div>
      <div className="flex shrink-0 border-t border-border p-2" onKeyDown={keepEnter} role="presentation">
        <AddProviderButton onClick={addProvider} />
      </div>
    </Command>
  )
}

/**
 * Must give the same values as the rows in ModelRows, or the highlight would match none of them.
 */
const valueOf = (row: ModelListRow | undefined) => (row && 'model' in row ? row.model.uri : row?.type)
/**
 * Gives the URI back if a row has it, so that calls can be chained with `??`. An undefined URI
 * matches no row.
 */
const entryIn = (rows: readonly ModelListRow[], uri: string | undefined) =>
  rows.some((row) => 'model' in row && row.model.uri === uri) ? uri : undefined

/** Otherwise the surrounding list would also choose the highlighted model. */
const keepEnter = (event: KeyboardEvent) => {
  // Only the bubbling stops. The browser still turns Enter into a click on the focused button.
  if (event.key === 'Enter') event.stopPropagation()
}

type PlacesProps = { onTurn: (id: string) => void; places: readonly PickerPlace[]; shown: string | undefined }

/** The connections, by name. The arrow keys switch between them from the search field, which keeps the focus. */
const Places = ({ onTurn, places, shown }: PlacesProps) => (
  <div aria-label="Providers" className="w-42 shrink-0 overflow-y-auto border-r border-border p-1" role="group">
    {places.map(({ id, kind, name, provider }) => (
      <button
        aria-pressed={id === shown}
        className={cn(
          'flex min-h-7 w-full items-center gap-2 rounded-sm px-2 py-1 text-left hover:bg-accent',
          id === shown && 'bg-secondary font-medium hover:bg-secondary',
          (kind === 'missing' || kind === 'failed') && 'text-muted-foreground',
        )}
        key={id}
        onClick={() => onTurn(id)}
        // The search field keeps the focus.
        onMouseDown={(event) => event.preventDefault()}
        ref={id === shown ? intoView : undefined}
        tabIndex={-1}
        title={name}
        type="button"
      >
        <AIProviderIcon className="size-4 shrink-0" colored type={provider} />
        <span className="truncate">{name}</span>
      </button>
    ))}
  </div>
)
/**
 * Defined once, outside the component, so React calls it when a button becomes the shown one and
 * not on each render. "nearest" doesn't scroll if the button is already visible.
 */
const intoView = (button: HTMLElement | null) => button?.scrollIntoView({ block: 'nearest' })

type WithoutRowsProps = { onAction: (action: ModelNoticeAction) => void; onRetry: () => Promise<unknown>; place: PickerPlace | undefined }

function WithoutRows({ onAction, onRetry, place }: WithoutRowsProps) {
  // Reached only without a search and without a failed catalog, because the caller handles those
  // two first.
  switch (place?.kind) {
    case 'missing':
      return <MissingConnection notice={place.notice} onAction={onAction} />
    case 'failed':
      return <FailedConnection error={place.error} isOurs={place.provider === OUR_MODELS.providerType} onRetry={onRetry} />
    case 'waiting':
      return <EmptyMessage text={`Asking ${place.name}…`} />
    case 'empty':
      return <EmptyMessage text={`${place.name} has no models right now`} />
    case 'listed':
    // There is no place before the catalog's first answer, or while it has nothing but connections
    // still being asked.
    case undefined:
      return <EmptyMessage text="Loading models…" />
  }
}
