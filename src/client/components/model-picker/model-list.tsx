/*
 * Renders the searchable model choice: typed text and the current model go through `modelGroups`,
 * and the resulting groups become rows whose selection hands the model's URI to `onChoose`.
 * Connections that failed to list models follow the groups inside the scrolling list, and the
 * provider buttons sit below it. The search text is the only state held here; the rest arrives as
 * props, and actions leave through callbacks. Enter needs care, since the buttons live inside the
 * `Command` element that also listens for keys.
 */
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { Check, Plus, SlidersHorizontal, type LucideIcon } from 'lucide-react'
import { useMemo, useState, type KeyboardEvent, type ReactNode } from 'react'
import type { FailedModelList } from '../../../../main/providers/fetch-model.ts'
import { AIProviderIcon } from '../provider-marks/ai-provider-icon.tsx'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from '../ui/command.tsx'
import { FailedConnection } from './failed-connection.tsx'
import { modelGroups } from './model-groups.ts'

type ModelListProps = {
  /**
   * Compared by exact URI, so the same model through another connection gets no check mark. While
   * undefined, no row is marked.
   */
  current?: AIGatewayModelURI
  /** The connections that did not tell their models. */
  failed: readonly FailedModelList[]
  /**
   * Changes only the wording of the empty message; groups are drawn from `models` either way.
   */
  isLoading: boolean
  models: readonly AIGatewayModel[]
  onAdd: () => void
  onChoose: (uri: AIGatewayModelURI) => void
  /** Absent while the person has no connection of their own. */
  onEdit?: () => void
  /**
   * Takes no connection, so a retry on one failed row runs the same call as on another.
   */
  onRetry: () => Promise<unknown>
}

/** The models to choose from, by provider, and the way to a further provider. */
export function ModelList({ current, failed, isLoading, models, onAdd, onChoose, onEdit, onRetry }: ModelListProps) {
  // Kept untrimmed because it is also the input's value; trimming it here would swallow a space as
  // it is typed.
  const [search, setSearch] = useState('')
  // Matching happens here, which is why `Command` gets `shouldFilter={false}`. The memo relies on
  // `models` keeping its identity between renders.
  const groups = useMemo(() => modelGroups(models, { current, search }), [current, models, search])
  // With no groups and a blank search, failed connections stand without the empty message, as they
  // already explain the gap. Once something is typed, the message appears beside them.
  return (
    <Command className="min-h-0" label="Models" shouldFilter={false}>
      <CommandInput autoFocus onValueChange={setSearch} placeholder="Search models" value={search} />
      <CommandList className="max-h-none min-h-0 flex-1">
        {!groups.length && (!failed.length || search.trim()) && <CommandEmpty>{emptyWords(isLoading, search)}</CommandEmpty>}
        {groups.map((group) => (
          <CommandGroup
            heading={
              <span className="flex items-center gap-1.5">
                <AIProviderIcon className="size-3.5" type={group.type} />
                {group.name}
              </span>
            }
            key={group.id}
          >
            {group.models.map((model) => (
              <CommandItem
                aria-current={model.uri === current || undefined}
                key={model.uri}
                onSelect={() => onChoose(model.uri)}
                value={model.uri}
              >
                <span className="min-w-0 flex-1 truncate">{model.name.trim()}</span>
                {model.tags.includes('new') && <span className="text-xs text-muted-foreground">New</span>}
                {model.uri === current && <Check size={14} strokeWidth={2} />}
              </CommandItem>
            ))}
            {group.hidden > 0 && <p className="px-2 py-1 text-xs text-muted-foreground">{group.hidden} more. Type to find them.</p>}
          </CommandGroup>
        ))}
        <div onKeyDown={keepEnter} role="presentation">
          {failed.map((error) => (
            <FailedConnection
              error={error}
              isOurs={error.config.type === OUR_MODELS.providerType}
              key={error.config.id}
              onRetry={onRetry}
            />
          ))}
        </div>
      </CommandList>
      <div className="border-t border-border p-1">
        <FootRow icon={Plus} onClick={onAdd}>
          Add provider…
        </FootRow>
        {onEdit && !failed.length && (
          <FootRow icon={SlidersHorizontal} onClick={onEdit}>
            Edit providers…
          </FootRow>
        )}
      </div>
    </Command>
  )
}

const FootRow = ({ children, icon: Icon, onClick }: { children: ReactNode; icon: LucideIcon; onClick: () => void }) => (
  <button
    className="flex min-h-7 w-full items-center gap-2 rounded-sm px-2 py-1 text-left hover:bg-accent"
    onClick={onClick}
    onKeyDown={keepEnter}
    type="button"
  >
    <Icon className="text-muted-foreground" size={16} />
    {children}
  </button>
)

/** The list around a button would choose the lit model. */
const keepEnter = (event: KeyboardEvent) => {
  // Only the bubbling stops. The default stays, so Enter still clicks the focused button, and
  // other keys still reach the list.
  if (event.key === 'Enter') event.stopPropagation()
}

function emptyWords(isLoading: boolean, search: string): string {
  // Loading comes before the search, so text typed early is not answered with “No models match”
  // before there are models to match.
  if (isLoading) return 'Asking your providers…'
  return search.trim() ? `No models match “${search.trim()}”` : 'Add a provider to choose its models'
}
