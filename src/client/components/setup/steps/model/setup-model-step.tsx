/*
 * Draws nothing and calls onContinue after mounting, so setup passes straight through.
 */
import { useEffect } from 'react'
import type { SetupStepProps } from '../../frame/setup-screen.tsx'

export function SetupModelStep({ onContinue }: Pick<SetupStepProps, 'onBack' | 'onContinue'>) {
  useEffect(onContinue, [onContinue])
  return null
}
