/*
 * Draws a small icon button that acts as a toggle: `isOn` is announced through `aria-pressed`, and
 * `label` appears as the tooltip.
 */
import type { LucideIcon } from 'lucide-react'
import { IconButton } from '../../icon-button.tsx'

type ToolButtonProps = { icon: LucideIcon; label: string; isOn: boolean; onClick: () => void }

export const ToolButton = ({ icon, isOn, label, onClick }: ToolButtonProps) => (
  <IconButton aria-pressed={isOn} className="size-7 p-0" icon={icon} onClick={onClick} tooltip={label} variant="ghost-toolbar" />
)
