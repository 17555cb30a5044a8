import type { ConnectOutcome, PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'

/** Whose plans are checked. Keys, local servers and the app's own account always count. */
const CHECKED_TYPES: Partial<Record<AIProviderConfig['type'], PlanAccount>> = {
  'chatgpt-account': 'chatgpt',
  'claude-account': 'claude',
  'grok-account': 'grok',
}
const UNUSABLE: ReadonlySet<ConnectOutcome['kind']> = new Set(['no-plan', 'signed-out'])
/** Nothing was learnt, as while offline: a later check asks again. */
const UNSETTLED: ReadonlySet<ConnectOutcome['kind']> = new Set(['failed', 'timed-out'])

type Config = Pick<AIProviderConfig, 'id' | 'type'>
export type CheckAccount = (provider: PlanAccount, accountId?: string) => Promise<ConnectOutcome>

type SetupAccountAnswers = {
  /** An account counts until a check has found otherwise: no launch waits for one. */
  hasUsableAI(configs: readonly Config[]): boolean
  /** Takes in what a check of somebody else found. Without an id it was the provider's first account. */
  noteCheck(check: { accountId?: string; configs: readonly Config[]; outcome: ConnectOutcome; provider: PlanAccount }): void
  /** Checks every account that has no answer yet. Settles when each has one. */
  checkAll(configs: readonly Config[]): Promise<void>
}

/** What is known of whether the person's accounts can run a model, for as long as the process runs. */
export function createSetupAccountAnswers({ check, onChange }: { check: CheckAccount; onChange: () => void }): SetupAccountAnswers {
  const answers = new Map<string, ConnectOutcome['kind']>()
  const checking = new Set<string>()

  function note(id: string, { kind }: ConnectOutcome) {
    if (kind === 'canceled') return
    answers.set(id, kind)
    onChange()
  }
  async function checkOne({ id, type }: Config) {
    const provider = CHECKED_TYPES[type]
    const before = answers.get(id)
    if (!provider || checking.has(id) || (before !== undefined && !UNSETTLED.has(before))) return
    checking.add(id)
    try {
      const outcome = await check(provider, provider === 'claude' ? undefined : id)
      // A sign-in's own check that came meanwhile knows better.
      if (answers.get(id) === before) note(id, outcome)
    } finally {
      checking.delete(id)
    }
  }

  return {
    hasUsableAI: (configs) =>
      configs.some(({ id, type }) => {
        const answer = CHECKED_TYPES[type] && answers.get(id)
        return answer === undefined || !UNUSABLE.has(answer)
      }),
    noteCheck({ accountId, configs, outcome, provider }) {
      const id = accountId ?? configs.find(({ type }) => CHECKED_TYPES[type] === provider)?.id
      if (id !== undefined) note(id, outcome)
    },
    async checkAll(configs) {
      await Promise.allSettled(configs.map(checkOne))
    },
  }
}
