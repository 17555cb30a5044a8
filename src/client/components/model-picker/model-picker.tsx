import { useQuery } from '@tanstack/react-query'
import { AIGatewayModelURI, modelNameFromURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { Check, ChevronDown, Plus } from 'lucide-react'
import { useImperativeHandle, useMemo, useRef, useState, type Ref } from 'react'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { AddProviderDialog } from '../add-provider/add-provider-dialog.tsx'
import { useModelCatalog, useProviderConfigs } from '../add-provider/connections.ts'
import { AIProviderIcon } from '../provider-marks/ai-provider-icon.tsx'
import { Button } from '../ui/button.tsx'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from '../ui/command.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../ui/popover.tsx'
import { toast } from '../ui/toast/index.ts'
import { modelGroups } from './model-groups.ts'

const NONE: AIGatewayModel[] = []

/** The model that new chats start on; undefined until it is known, and while there is none. */
export const useDefaultModelURI = (): AIGatewayModelURI | undefined =>
  useQuery(liveOptions(rpcClient.preferences.live.defaultModelURI)()).data

/** Has new chats start on a model from now on. */
export async function keepDefaultModel(modelURI: AIGatewayModelURI): Promise<void> {
  try {
    await rpcClient.preferences.setDefaultModelURI.call({ modelURI })
  } catch (cause) {
    toast.error('Couldn’t keep your choice of model', { cause })
  }
}

/** Other parts of a screen open it, as where a message cannot be sent without a model. */
export type ModelPickerHandle = { open: () => void }

type ModelPickerProps = {
  ref?: Ref<ModelPickerHandle>
  /** The chat's own model; without one the default. */
  modelURI?: AIGatewayModelURI
  onChoose: (modelURI: AIGatewayModelURI) => void
}

/** The choice of models in the composer's bar. */
export function ModelPicker({ modelURI, onChoose, ref }: ModelPickerProps) {
  const defaultURI = useDefaultModelURI()
  const catalog = useModelCatalog()
  const providers = useProviderConfigs()
  const [isOpen, setOpen] = useState(false)
  const [isAdding, setAdding] = useState(false)
  const before = useRef<HTMLElement | null>(null)
  useImperativeHandle(ref, () => ({ open: () => setOpen(true) }), [])

  const current = modelURI ?? defaultURI
  const models = catalog?.models ?? NONE
  return (
    <>
      <Popover onOpenChange={setOpen} open={isOpen}>
        <PopoverTrigger asChild>
          <Button
            aria-label={`Model: ${nameOf(current, models)}`}
            className="h-7 max-w-48 min-w-0 shrink gap-1 rounded-sm px-2 font-normal text-muted-foreground"
            onMouseDown={(event) => {
              // The words keep the keyboard until the list takes it, and get it back afterwards.
              before.current = document.activeElement instanceof HTMLElement ? document.activeElement : null
              event.preventDefault()
            }}
            type="button"
            variant="ghost"
          >
            <span className="truncate">{nameOf(current, models)}</span>
            <ChevronDown size={12} />
          </Button>
        </PopoverTrigger>
        <PopoverContent
          align="end"
          className="flex w-76 flex-col p-0"
          finalFocus={() => before.current ?? true}
          maxHeight="26rem"
          side="top"
        >
          <ModelList
            current={current}
            failed={catalog?.errors.length ?? 0}
            isLoading={!catalog}
            models={models}
            onAdd={() => {
              setOpen(false)
              setAdding(true)
            }}
            onChoose={(uri) => {
              setOpen(false)
              onChoose(uri)
            }}
          />
        </PopoverContent>
      </Popover>
      <AddProviderDialog onOpenChange={setAdding} onSuccess={() => setAdding(false)} open={isAdding} providers={providers} />
    </>
  )
}

function nameOf(uri: AIGatewayModelURI | undefined, models: readonly AIGatewayModel[]): string {
  if (!uri) return 'Choose a model'
  return models.find((model) => model.uri === uri)?.name.trim() ?? modelNameFromURI(uri) ?? 'Choose a model'
}

type ModelListProps = {
  current?: AIGatewayModelURI
  /** How many connections did not tell their models. */
  failed: number
  isLoading: boolean
  models: readonly AIGatewayModel[]
  onAdd: () => void
  onChoose: (uri: AIGatewayModelURI) => void
}

function ModelList({ current, failed, isLoading, models, onAdd, onChoose }: ModelListProps) {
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
