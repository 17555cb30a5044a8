import { ORPCError } from '@orpc/client'
import type { ProtectionBlock } from '../../../../../../main/files/write-or-block.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { lastNameOf } from './placed-message.ts'

/** What Windows' ransomware protection blocked, if that is why a file action failed. */
export function protectionOf(error: unknown): ProtectionBlock | undefined {
  if (!(error instanceof ORPCError) || error.code !== 'WINDOWS_PROTECTION') return undefined
  const { folder, programs } = (error.data ?? {}) as Partial<Record<keyof ProtectionBlock, unknown>>
  if (typeof folder !== 'string' || !Array.isArray(programs)) return undefined
  return { folder, programs: programs.filter((program): program is string => typeof program === 'string') }
}

/** Asks the administrator to let the programs through. */
export type AllowThrough = (programs: readonly string[]) => Promise<'allowed' | 'canceled' | 'failed'>

/** Says what was blocked and offers to let the app through. The failed action isn't repeated, so the person has to try again. */
export function protectionBlocked({ folder, programs }: ProtectionBlock, allow: AllowThrough | undefined): void {
  const name = lastNameOf(folder)
  const onClick = async () => {
    const outcome = await allow!(programs).catch(() => 'failed' as const)
    if (outcome === 'allowed') toast(`Tesselwick can change “${name}” now. Try that again.`)
    if (outcome === 'failed')
      toast.error(`Couldn’t let Tesselwick into “${name}”`, {
        description: 'You can allow it under Ransomware protection in Windows Security.',
      })
  }
  toast.error(`Windows is blocking Tesselwick from changing “${name}”`, {
    description: 'Ransomware protection only lets programs it trusts change this folder.',
    ...(allow && { action: { label: 'Allow', onClick: () => void onClick() } }),
  })
}
