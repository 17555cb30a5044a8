import { Sparkles } from 'lucide-react'
import { useContext } from 'react'
import type { AppMention as AppMentionValue } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { skillMentionLabel } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { AppChipIcon } from '../../../../common/links/app-link-icon.tsx'
import { ChipBody, INLINE_CHIP_CLASS_NAME, INLINE_CHIP_ICON_CLASS_NAME } from '../../../../common/links/chip.tsx'
import { ComposerServicesContext } from '../composer-services.ts'

/** An app named in a prompt, whether or not it is connected yet. */
export function AppMention({ app }: { app: AppMentionValue }) {
  const { appName } = useContext(ComposerServicesContext)
  return (
    <span className={INLINE_CHIP_CLASS_NAME} data-app={app.slug}>
      <ChipBody icon={<AppChipIcon slug={app.slug} />}>{appName?.(app.slug) ?? app.name}</ChipBody>
    </span>
  )
}

type SkillMentionProps = { label?: string; name: string }

export const SkillMention = ({ label, name }: SkillMentionProps) => (
  <span className={INLINE_CHIP_CLASS_NAME}>
    <ChipBody icon={<Sparkles absoluteStrokeWidth className={INLINE_CHIP_ICON_CLASS_NAME} strokeWidth={1.5} />}>
      {skillMentionLabel(label ?? name)}
    </ChipBody>
  </span>
)

/** A skill named in a prompt that is being written. Links to the skill if the window knows it. */
export function WrittenSkill(skill: SkillMentionProps) {
  const { SkillMention: Known } = useContext(ComposerServicesContext)
  return Known ? <Known name={skill.name} tabIndex={-1} /> : <SkillMention {...skill} />
}
