import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { Check, Plus } from 'lucide-react'
import { useMemo, useState } from 'react'
import { AIProviderIcon } from '../provider-marks/ai-provider-icon.tsx'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from '../ui/command.tsx'
import { modelGroups } from './model-groups.ts'

type ModelListProps = {
  current?: AIGatewayModelURI
  /** How many connections did not tell their models. */
  failed: number
  isLoading: boolean
  models: readonly AIGatewayModel[]
  onAdd: () => void
  onChoose: (uri: AIGatewayModelURI) => void
}

/** The models to choose from, by provider, and the way to a further provider. */
export function ModelList({ current, failed, isLoading, models, onAdd, onChoose }: ModelListProps) {
  const [search, setSearch] = useState('')
  const groups = useMemo(() => modelGroups(models, { current, search }), [current, models, search])
  return (
    <Command className="min-h-0" label="Models" shouldFilter={false}>
      <CommandInput autoFocus onValueChange={setSearch} placeholder="Search models" value={search} />
      <CommandList className="max-h-none min-h-0 flex-1">
        {!groups.length && <CommandEmpty>{emptyWords(isLoading, search)}</CommandEmpty>}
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
        {failed > 0 && (
          <p className="px-3 py-2 text-xs text-muted-foreground">
            {failed === 1
              ? 'One provider didn’t answer. Its models are missing here.'
              : `${failed} providers didn’t answer. Their models are missing here.`}
          </p>
        )}
      </CommandList>
      <div className="border-t border-border p-1">
        <button
          className="flex min-h-7 w-full items-center gap-2 rounded-sm px-2 py-1 text-left hover:bg-accent"
          onClick={onAdd}
          // The list around it would choose the lit model.
          onKeyDown={(event) => event.key === 'Enter' && event.stopPropagation()}
          type="button"
        >
          <Plus className="text-muted-foreground" size={16} />
          Add provider…
        </button>
      </div>
    </Command>
  )
}

function emptyWords(isLoading: boolean, search: string): string {
  if (isLoading) return 'Asking your providers…'
  return search.trim() ? `No models match “${search.trim()}”` : 'Add a provider to choose its models'
}
