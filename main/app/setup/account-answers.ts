import type { ConnectOutcome, PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'

/** Accounts whose plans must be checked. Keys, local servers and the platform's account always count as usable. */
const CHECKED_TYPES: Partial<Record<AIProviderConfig['type'], PlanAccount>> = {
  'chatgpt-account': 'chatgpt',
  'claude-account': 'claude',
  'grok-account': 'grok',
}
const UNUSABLE: ReadonlySet<ConnectOutcome['kind']> = new Set(['no-plan', 'signed-out'])
/** Results that say nothing about the account, for example while offline. A later check tries again. */
const UNSETTLED: ReadonlySet<ConnectOutcome['kind']> = new Set(['failed', 'timed-out'])

type Config = Pick<AIProviderConfig, 'id' | 'type'>
export type CheckAccount = (provider: PlanAccount, accountId?: string) => Promise<ConnectOutcome>

type SetupAccountAnswers = {
  /** Accounts count as usable until a check shows otherwise, so that no launch has to wait. */
  hasUsableAI(configs: readonly Config[]): boolean
  /** Records the result of a check that was made elsewhere. Without an id, it was for the provider's first account. */
  noteCheck(check: { accountId?: string; configs: readonly Config[]; outcome: ConnectOutcome; provider: PlanAccount }): void
  /** Checks every account that has no result yet. Settles when all have one. */
  checkAll(configs: readonly Config[]): Promise<void>
}

/** Remembers whether the person's accounts can run a model, until the process ends. */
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
      // If a sign-in has checked the account meanwhile, keep that newer result.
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
