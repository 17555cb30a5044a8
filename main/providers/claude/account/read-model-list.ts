import type { ModelListReader } from '../../model-lists/list-readers.ts'
import { claudeAccountStatus } from './status.ts'

/** How long a list is reused. Reading one starts a process, and every window asks for it. */
const LIST_LIFETIME_MS = 60_000
let latest: { of: string; readAt: number; list: ReturnType<ModelListReader> } | undefined

/** The plan's models. Loads the code that reads them on first use. */
export const readModelList: ModelListReader = (config) => {
  const status = claudeAccountStatus()
  // Another plan has other models.
  const of = JSON.stringify([config, status.kind === 'signed-in' && [status.email, status.plan]])
  if (latest?.of === of && performance.now() - latest.readAt < LIST_LIFETIME_MS) return latest.list
  const list = import('./plan-models.ts').then(({ fetchClaudeAccountModels }) => fetchClaudeAccountModels(config))
  const own = (latest = { of, readAt: performance.now(), list })
  const keepIf = (isGood: boolean) => {
    if (!isGood && latest === own) latest = undefined
  }
  list.then(
    ({ ok }) => keepIf(ok),
    () => keepIf(false),
  )
  return list
}
