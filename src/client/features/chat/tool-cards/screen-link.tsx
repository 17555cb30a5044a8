import { useContext, type ReactNode } from 'react'
import { skillMentionLabel } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { skillHref } from '../../../../shared/screen-routes.ts'
import { useSkillsByName } from '../skills/use-skills-by-name.ts'
import { SkillMention } from '../composer/prompt-document/mentions.tsx'
import { useOpenGestures } from '../../../kit/tools/open-gestures.ts'
import { WindowContext } from '../../../common/tabs/context.ts'

type ScreenLinkProps = { children: ReactNode; className?: string; href: string; tabIndex?: number }

/** A name that opens one of the window's screens. Outside of an app window it is plain text. */
function ScreenLink({ children, className, href, tabIndex }: ScreenLinkProps) {
  const gestures = useOpenGestures({ kind: 'screen', href })
  if (!useContext(WindowContext)) return <span className={className}>{children}</span>
  return (
    <button className={className} tabIndex={tabIndex} type="button" {...gestures}>
      {children}
    </button>
  )
}

export const SkillLink = ({ name, ...props }: Omit<ScreenLinkProps, 'href'> & { name: string }) => (
  <ScreenLink {...props} href={skillHref(name)} />
)

/** A skill that a message mentions, by whichever of its names. */
export function SkillMentionByName({ name, tabIndex }: { name: string; tabIndex?: number }) {
  const skill = useSkillsByName().byName.get(name)
  const mention = <SkillMention label={skill?.qualifiedName} name={name} />
  return skill ? (
    <SkillLink name={skill.qualifiedName} tabIndex={tabIndex}>
      {mention}
    </SkillLink>
  ) : (
    mention
  )
}

/** A skill in a sent message. A typed slash and name stay plain text unless the person can call a skill by it. */
export function SentSkill({ kind, name }: { kind: 'skill' | 'slash'; name: string }) {
  const { byName } = useSkillsByName()
  return kind === 'skill' || byName.get(name)?.userInvocable ? <SkillMentionByName name={name} /> : skillMentionLabel(name)
}
