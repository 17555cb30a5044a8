import { getProviderMetadata, isLocalServer } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { ChevronRight } from 'lucide-react'
import { useEffect, useEffectEvent, useId, useRef, type Dispatch } from 'react'
import type { ConnectionField } from '../../../../../main/providers/configurations/connection-problem.ts'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../../../kit/ui/collapsible.tsx'
import { Input } from '../../../kit/ui/input.tsx'
import type { AddProviderAction, AddProviderState } from './add-provider-reducer.ts'
import { LabeledField } from './labeled-field.tsx'
import { WordsWithCommands } from './words-with-commands.tsx'

type ConnectionFieldsProps = {
  dispatch: Dispatch<AddProviderAction>
  isAdvanced: boolean
  isSaving: boolean
  /** The placeholder of the key's field. */
  keyHint?: string
  /** Set when a way that needs no typing is shown above the fields. That one gets the focus instead of the key's field. */
  isKeySecond?: boolean
  onAdvancedChange: (isAdvanced: boolean) => void
  state: AddProviderState
  type: AIProviderType
}

/** The fields for a connection's key, name and address, with any error. Focuses the field that the person needs next. */
export function ConnectionFields({
  dispatch,
  isAdvanced,
  isKeySecond = false,
  isSaving,
  keyHint,
  onAdvancedChange,
  state,
  type,
}: ConnectionFieldsProps) {
  const { apiKey, baseURL, displayName, errorField, errorMessage } = state
  const { api, name, requiresAPIKey } = getProviderMetadata(type)
  const fields = useRef<Partial<Record<ConnectionField, HTMLInputElement | null>>>({})
  const errorId = useId()
  const refused = errorMessage === null || (errorField === 'apiKey' && !requiresAPIKey) ? undefined : errorField

  // Set as a property only: through React, the key would also be written into the page as an attribute.
  useEffect(() => {
    const { apiKey: field } = fields.current
    if (field && field.value !== apiKey) field.value = apiKey
  })
  // After a change of kind, start with the name if one is needed, or else with the key.
  const focusFirst = useEffectEvent(() => {
    const { apiKey: key, baseURL: address, displayName: ownName } = fields.current
    return (isKeySecond ? [ownName] : [ownName, key, address]).find(isNext)
  })
  useEffect(() => onceDrawn(() => begin(focusFirst())), [type])
  useEffect(() => {
    if (errorMessage === null) return undefined
    return onceDrawn(() => {
      if (refused) begin(fields.current[refused])
      // In a low window the error and the buttons would be below the visible part.
      document.getElementById(errorId)?.scrollIntoView({ block: 'nearest' })
    })
  }, [errorId, errorMessage, refused])

  const fieldProps = (field: ConnectionField) => ({
    'aria-describedby': refused === field ? errorId : undefined,
    'aria-invalid': refused === field || undefined,
    readOnly: isSaving,
    ref: (element: HTMLInputElement | null) => void (fields.current[field] = element),
  })
  const refusal = errorMessage !== null && (
    <div className="scroll-mb-18 text-sm wrap-anywhere text-destructive-ink" id={errorId} role="alert">
      <WordsWithCommands text={errorMessage} />
    </div>
  )
  return (
    <>
      {requiresAPIKey && (
        <LabeledField htmlFor="api-key" label="API key">
          <Input
            {...fieldProps('apiKey')}
            autoComplete="off"
            className="font-mono placeholder:font-sans"
            id="api-key"
            onChange={({ target }) => dispatch({ type: 'SET_API_KEY', value: target.value })}
            placeholder={keyHint ?? api.keyFormat}
            spellCheck={false}
            type="password"
          />
          {refused === 'apiKey' && refusal}
        </LabeledField>
      )}
      <Collapsible onOpenChange={onAdvancedChange} open={isAdvanced}>
        <CollapsibleTrigger className="group/advanced flex items-center gap-1 text-sm text-muted-foreground hover:text-foreground">
          <ChevronRight className="transition-transform group-data-[state=open]/advanced:rotate-90" size={14} />
          Name and address
        </CollapsibleTrigger>
        <CollapsibleContent className="grid gap-4 pt-3">
          <LabeledField htmlFor="display-name" label="Name">
            <Input
              {...fieldProps('displayName')}
              id="display-name"
              onChange={({ target }) => dispatch({ type: 'SET_DISPLAY_NAME', value: target.value })}
              placeholder={name}
              value={displayName}
            />
            {refused === 'displayName' && refusal}
          </LabeledField>
          <LabeledField description={addressHelp(type)} htmlFor="base-url" label="Base URL">
            <Input
              {...fieldProps('baseURL')}
              className="font-mono"
              id="base-url"
              onChange={({ target }) => dispatch({ type: 'SET_BASE_URL', value: target.value })}
              placeholder={api.defaultBaseURL || 'https://'}
              spellCheck={false}
              value={baseURL}
            />
            {refused === 'baseURL' && refusal}
          </LabeledField>
        </CollapsibleContent>
      </Collapsible>
      {!refused && refusal}
    </>
  )
}

type Field = HTMLInputElement | null | undefined
const isNext = (field: Field) => field && (field.id !== 'display-name' || !field.value)

/** Selects the field's text, so that typing or pasting replaces it. */
function begin(field: Field) {
  field?.focus()
  field?.select()
}

function onceDrawn(run: () => void) {
  const frame = requestAnimationFrame(run)
  return () => cancelAnimationFrame(frame)
}

function addressHelp(type: AIProviderType): string | undefined {
  if (type === 'openai-compatible') return 'The server’s address, without /chat/completions at the end.'
  return isLocalServer(type) ? 'The address of the server on this computer. Start the server before you add it.' : undefined
}
