import type { SetupStepProps } from '../../frame/setup-screen.tsx'
import { ChooseAI } from './choose-ai.tsx'

/** Connects the AI that will answer the person. */
export const ChooseAIStep = ({ facts, hold, onBack, onContinue }: SetupStepProps) => (
  <ChooseAI
    hasAI={facts.hasUsableAI}
    hasPlatform={facts.hasPlatform}
    hold={hold}
    offerTesselwick={facts.hasPlatform && !facts.hasTesselwickAccount}
    onBack={onBack}
    onContinue={onContinue}
    start={{ kind: 'choices' }}
  />
)
