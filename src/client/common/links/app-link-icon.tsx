import { AppWindow, Brain, Folder, Keyboard, MessageCircle, Settings, Sparkles } from 'lucide-react'
import { useContext } from 'react'
import type { AppLink } from '@tesselwick/shared/app-links.ts'
import { TesselwickGlyph } from '../../kit/ui/glyph-button.tsx'
import { INLINE_CHIP_ICON_CLASS_NAME } from './chip.tsx'
import { LinkServicesContext } from './link-services.ts'

const MARKS = { chat: MessageCircle, memory: Brain, project: Folder, settings: Settings, skill: Sparkles, screen: AppWindow } as const
const glyph = { absoluteStrokeWidth: true, className: INLINE_CHIP_ICON_CLASS_NAME, strokeWidth: 1.5 }

export function AppLinkIcon({ link }: { link: Pick<AppLink, 'kind' | 'name'> }) {
  if (link.kind === 'app') return <AppChipIcon slug={link.name} />
  if (link.kind === 'task') return <TesselwickGlyph className="text-brand-ink" size={12} />
  const Mark = link.kind === 'screen' && link.name === 'shortcuts' ? Keyboard : MARKS[link.kind]
  return <Mark {...glyph} />
}

/** An app's own icon at the size of a chip. */
export function AppChipIcon({ slug }: { slug: string }) {
  return useContext(LinkServicesContext).appIcon?.(slug) ?? <AppWindow {...glyph} />
}
