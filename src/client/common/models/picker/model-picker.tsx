import { AIGatewayModelURI, readModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { isAuto } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { useAtomValue } from 'jotai'
import { ChevronDown } from 'lucide-react'
import { useImperativeHandle, useRef, useState, type Ref } from 'react'
import type { Catalog } from '../../../../../main/providers/catalog.ts'
import { loginModalAtom } from '../../modals/login-modal.ts'
import { settingsModalAtom } from '../../modals/settings-modal.ts'
import { modelDisplayName } from '../notice/model-display-name.ts'
import { nameOfConnection, routedModel } from '../notice/routed-model.ts'
import { late } from '../../../kit/ui/late.tsx'
import { focusHomeIn } from '../../../kit/keyboard-focus/screen-home.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/ui/popover.tsx'
import { useCatalog } from './use-catalog.ts'

const ModelList = late(async () => (await import('./list/model-list.tsx')).ModelList)

/** Shown above the reply box if there is something to say about the chat's model. */
export const ModelTrouble = late(async () => (await import('./notice/model-trouble.tsx')).ModelTrouble)

/** Lets other parts of a screen open the picker, for example when a message can't be sent without a model. */
export type ModelPickerHandle = { open: () => void }

type ModelPickerProps = {
  ref?: Ref<ModelPickerHandle>
  /** The model that answers. Null if none is chosen, undefined until that is known. */
  modelURI?: AIGatewayModelURI | null | undefined
  onChoose: (modelURI: AIGatewayModelURI) => void
}

/** The model picker in the composer's bar. */
export function ModelPicker({ modelURI, onChoose, ref }: ModelPickerProps) {
  const { catalog } = useCatalog()
  const [isOpen, setOpen] = useState(false)
  const isSettingsUp = useAtomValue(settingsModalAtom) !== null
  const isLoginUp = useAtomValue(loginModalAtom) !== null
  const isModalUp = isSettingsUp || isLoginUp
  // Close the list when a dialog opened from it takes its place.
  if (isOpen && isModalUp) setOpen(false)

  /** The element that had the focus. */
  const before = useRef<HTMLElement | null>(null)
  const noteKeyboard = () => {
    before.current = document.activeElement instanceof HTMLElement ? document.activeElement : null
  }
  const trigger = useRef<HTMLButtonElement>(null)
  const hasChosen = useRef(false)
  /** Focuses the message that the chosen model is for. */
  const focusMessage = () => {
    const composer = hasChosen.current && trigger.current?.closest('[data-slot=composer]')
    hasChosen.current = false
    return composer ? focusHomeIn(composer) : false
  }
  useImperativeHandle(
    ref,
    () => ({
      open() {
        noteKeyboard()
        setOpen(true)
      },
    }),
    [],
  )

  const { connection, name } = modelURI ? namesOf(modelURI, catalog) : { name: 'Choose a model' }
  return (
    <Popover onOpenChange={setOpen} open={isOpen}>
      <PopoverTrigger asChild>
        <Button
          aria-label={`Model: ${name}${connection ? `, through ${connection}` : ''}`}
          className="h-7 max-w-72 min-w-0 shrink gap-1 rounded-sm px-2 font-normal text-muted-foreground"
          onMouseDown={(event) => {
            // The text keeps the focus until the list opens, and gets it back afterwards.
            noteKeyboard()
            event.preventDefault()
          }}
          ref={trigger}
          type="button"
          variant="ghost"
        >
          <span className="truncate">{name}</span>
          {connection && <span className="max-w-28 shrink-0 truncate">· {connection}</span>}
          <ChevronDown size={12} />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        className="flex w-auto flex-col p-0"
        // If a dialog follows, it takes the focus itself.
        finalFocus={() => !isModalUp && !focusMessage() && (before.current ?? true)}
        maxHeight="26rem"
        side="top"
      >
        <ModelList
          modelURI={modelURI}
          onChoose={(uri) => {
            hasChosen.current = true
            setOpen(false)
            onChoose(uri)
          }}
          onClose={() => setOpen(false)}
        />
      </PopoverContent>
    </Popover>
  )
}

/** Names the model and the connection to which the chat goes. */
function namesOf(modelURI: AIGatewayModelURI, catalog: Catalog | undefined): { connection?: string | undefined; name: string } {
  const asked = readModelURI(modelURI)
  if (!asked) return { name: 'Choose a model' }
  const { connectionId = asked.providerConfigId, entry } = catalog ? routedModel(catalog, modelURI) : {}
  const name = entry && isAuto(entry) ? 'Auto' : modelDisplayName(asked.canonicalId, entry?.name)
  return { connection: catalog && nameOfConnection(catalog, connectionId), name }
}
