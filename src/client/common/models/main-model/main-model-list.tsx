/*
 * Draws the list from which a person picks the model for new chats. Apart from the search text,
 * everything shown comes from the `choice` object that the caller passes in. Selecting a row only
 * calls `choice.choose`, which changes what is ticked, and nothing is stored until the caller runs
 * `choice.save`.
 */
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { isAuto } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { Check } from 'lucide-react'
import { useState } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { firstModels, longListGroups } from '../lists/main-model.ts'
import { EmptyMessage, RetryButton } from '../picker/list/empty-messages.tsx'
import { Command, CommandGroup, CommandInput, CommandItem, CommandList } from '../../../kit/ui/command.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { ModelGroupLabel, ModelIcon } from './model-icon.tsx'
import type { MainModelChoice } from './use-main-model-choice.ts'

/** A longer list gets a search field. */
const FEW_MODELS = 8
/** Further models of a long list are found by searching. */
const MOST_DRAWN = 100

type MainModelListProps = { choice: MainModelChoice; className?: string }

/** The models that can become the main one: the current one, then those of the new connection. */
export function MainModelList({ choice, className }: MainModelListProps) {
  const { failure, isLoading, models, recommended, retry } = choice
  const [query, setQuery] = useState('')
  // Only the offered models count, not the current one above them. Eight models plus a current one
  // make nine rows and still get no search field, while nine models do.
  const isLong = models.length > FEW_MODELS
  // A short list is one group whose empty label draws no heading. It also means that `groups` is
  // empty only for a long list, when nothing matches the search.
  const groups = isLong ? longListGroups({ models, query, recommended }) : [{ label: '', models }]
  // A failure is shown only if there is nothing to choose from, since one connection can fail
  // while others have listed models. This check comes before the next one, which would hide the
  // reason and the retry button.
  if (!models.length && failure) {
    return (
      <div className={className} role="status">
        <EmptyMessage {...failure}>
          <RetryButton onRetry={retry} />
        </EmptyMessage>
      </div>
    )
  }
  if (!models.length) {
    return (
      <div className={cn('grid min-h-24 place-items-center text-center text-sm text-muted-foreground', className)} role="status">
        {isLoading ? <Spinner /> : 'No models are listed yet. You can choose one in any chat.'}
      </div>
    )
  }
  // The query has already been applied by `longListGroups`, so `Command` must not filter again. A
  // query of spaces counts as none and keeps the current model in view.
  return (
    <Command
      className={cn('h-auto rounded-xl bg-card shadow-sm', isLong && 'h-80', className)}
      defaultValue={choice.chosen}
      label="Main model"
      shouldFilter={false}
    >
      {isLong && <CommandInput onValueChange={setQuery} placeholder="Search models" value={query} />}
      <CommandList className="max-h-none min-h-0 flex-1" isFieldless={!isLong} label="Models">
        {!query.trim() && <CurrentModel choice={choice} />}
        {firstModels(groups, MOST_DRAWN).map(({ label, models: own }) => (
          <CommandGroup heading={label && <ModelGroupLabel>{label}</ModelGroupLabel>} key={label}>
            {own.map((model) => (
              <Row choice={choice} key={model.uri} model={model} />
            ))}
          </CommandGroup>
        ))}
        {!groups.length && <p className="p-4 text-center text-sm text-muted-foreground">No models match “{query.trim()}”</p>}
      </CommandList>
    </Command>
  )
}

/** The model that new chats use now, above the new ones. */
function CurrentModel({ choice }: { choice: MainModelChoice }) {
  const { current, newFrom } = choice
  // There is a current model only if the default belongs to a connection other than the new one.
  // With a default from Anthropic and OpenRouter just connected, the Anthropic model stands above
  // “New from OpenRouter”.
  if (!current) return null
  return (
    <>
      <CommandGroup heading={<ModelGroupLabel>Current model</ModelGroupLabel>}>
        <Row choice={choice} model={current} />
      </CommandGroup>
      <div className="mx-3 h-px bg-border" role="presentation" />
      <p className="px-3 pt-2.5">
        <ModelGroupLabel>New from {newFrom}</ModelGroupLabel>
      </p>
    </>
  )
}

function Row({ choice: { choose, chosen, current, recommended }, model }: { choice: MainModelChoice; model: AIGatewayModel }) {
  const isChosen = model.uri === chosen
  // This compares objects, which works because `current` comes from the same catalog list as the
  // others and is never among `models`. The current model's row names its connection, the others
  // their family.
  const second = model === current ? model.providerName.trim() : model.family
  return (
    <CommandItem
      aria-checked={isChosen}
      className={cn('min-h-9', isChosen && 'font-medium')}
      id={`setup-model-${model.uri}`}
      onSelect={() => choose(model.uri)}
      value={model.uri}
    >
      <ModelIcon model={model} />
      <span className="grid min-w-0 flex-1">
        <span className="truncate">{isAuto(model) ? 'Auto' : model.name.trim()}</span>
        {second && <span className="truncate text-xs font-normal text-muted-foreground">{second}</span>}
      </span>
      {model === recommended && <span className="text-xs font-normal text-muted-foreground">Recommended</span>}
      <Check className={cn(!isChosen && 'invisible')} size={14} strokeWidth={2} />
    </CommandItem>
  )
}
