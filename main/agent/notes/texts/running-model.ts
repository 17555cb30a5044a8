import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { line, systemNote } from '../../../base/turns/system-note.ts'

// Tells the agent which model it runs on, when a session begins and when the person switches.

type Named = { modelId: string; name?: string }

function modelDisplayName({ modelId, name }: Named): string {
  return line(name?.trim() || generateModelName(modelId.slice(modelId.lastIndexOf('/') + 1)))
}

export const modelChangeModelNote = (change: DataParts['modelChange']): string => systemNote`${modelChangeText(change)}`

export function modelChangeText({ from, to }: DataParts['modelChange']): string {
  const name = modelDisplayName(to)
  const provider = to.providerName?.trim()
  return `The user switched this chat's model from ${modelDisplayName(from)} to ${name}. From this turn on you run on ${name}${provider ? ` from ${line(provider)}` : ''}; this supersedes the model named above.`
}

const WHEN_ASKED =
  'When the user asks which model they are talking to, say this name, whatever you remember of your training. Notes further down may name a newer one.'

/** For the first message of a session. */
export function runningModelText({
  canonicalId,
  name,
  providerName,
}: {
  canonicalId: string
  name?: string
  providerName?: string
}): string {
  const from = providerName?.trim()
  const runsOn = `Model: you run on ${modelDisplayName({ modelId: canonicalId, ...(name !== undefined && { name }) })}${from ? ` from ${line(from)}` : ''}`
  return isRouterModel(canonicalId)
    ? `${runsOn}, which picks a model for each request; which one answered is not known to you. ${WHEN_ASKED}`
    : `${runsOn}, the model the user picked for this chat. ${WHEN_ASKED}`
}

/** Whether a model is an automatic one that passes each request to a model of its choice. */
const isRouterModel = (canonicalId: string): boolean => canonicalId === OUR_MODELS.text.id || /^(?:openrouter\/)?auto$/.test(canonicalId)
