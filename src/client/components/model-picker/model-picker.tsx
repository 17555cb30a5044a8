import { useQuery } from '@tanstack/react-query'
import { AIGatewayModelURI, modelNameFromURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { useAtomValue } from 'jotai'
import { ChevronDown } from 'lucide-react'
import { useImperativeHandle, useRef, useState, type Ref } from 'react'
import type { FailedModelList } from '../../../../main/providers/fetch-model.ts'
import { openSettings, settingsModalAtom } from '../../atoms/settings-modal.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { AddProviderDialog } from '../add-provider/add-provider-dialog.tsx'
import { useModelCatalog, useProviderConfigs } from '../add-provider/connections.ts'
import { late } from '../late.tsx'
import { Button } from '../ui/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../ui/popover.tsx'
import { toast } from '../ui/toast/index.ts'

const ModelList = late(async () => (await import('./model-list.tsx')).ModelList)

const NONE: AIGatewayModel[] = []
const NO_FAILURES: FailedModelList[] = []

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
  const isSettingsUp = useAtomValue(settingsModalAtom) !== null
  // What was opened out of the list takes its place.
  if (isOpen && isSettingsUp) setOpen(false)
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
          // The dialog that comes next takes the keyboard itself.
          finalFocus={() => !isAdding && !isSettingsUp && (before.current ?? true)}
          maxHeight="26rem"
          side="top"
        >
          <ModelList
            current={current}
            failed={catalog?.errors ?? NO_FAILURES}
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
            onEdit={providers?.length ? () => openSettings({ kind: 'page', tab: 'Providers' }) : undefined}
            onRetry={() => rpcClient.gateway.models.readAgain.call()}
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
