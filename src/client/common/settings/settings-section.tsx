import { Wrench } from 'lucide-react'
import { useId, type ComponentProps, type ReactNode } from 'react'
import { SETTING_NAMES } from '../../../shared/setting-names.ts'
import { cn } from '../../kit/tools/cn.ts'
import { Switch } from '../../kit/ui/switch.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../kit/ui/tooltip.tsx'
import { settingAnchor } from './setting-anchor.ts'

type SettingsSectionProps = { title: string; developerOnly?: boolean; children?: ReactNode }

/** A titled group on a settings page. */
export function SettingsSection({ children, developerOnly = false, title }: SettingsSectionProps) {
  const titleId = useId()
  return (
    <section aria-labelledby={titleId} className="grid grid-cols-1 gap-2" data-slot="settings-section">
      <header className="flex items-center gap-2">
        <h3 className={cn('text-sm font-semibold', developerOnly && 'text-developer')} id={titleId}>
          {title}
        </h3>
        {developerOnly && <DeveloperModeBadge />}
      </header>
      {children}
    </section>
  )
}

/** Marks settings that are only visible in developer mode. */
const DeveloperModeBadge = () => (
  <Tooltip delayDuration={0}>
    <TooltipTrigger asChild>
      <span
        className="inline-flex h-4.5 items-center gap-1 rounded-xs px-1.5 text-2xs font-medium text-developer uppercase inset-ring inset-ring-current/40"
        tabIndex={0}
      >
        <Wrench size={12} />
        Dev mode
      </span>
    </TooltipTrigger>
    <TooltipContent>This element is only visible in developer mode</TooltipContent>
  </Tooltip>
)

/** The card with a group's rows. */
export const SettingsRows = ({ className, ...props }: ComponentProps<'div'>) => (
  <div data-slot="settings-rows" {...props} className={cn('divide-y divide-border rounded-xl bg-card shadow-sm', className)} />
)

const nameOf = (anchor = ''): string | undefined => (SETTING_NAMES as Readonly<Record<string, string>>)[anchor]

type SettingRowProps = {
  /** Without it, the row has the name that belongs to its anchor. */
  title?: ReactNode
  /** At most two lines. */
  help?: ReactNode
  /** The id by which links and searches find the row. */
  anchor?: string
  /** Shown before the title. */
  mark?: ReactNode
  /** The control at the end of the row. */
  children?: ReactNode
  className?: string
}

/** A setting with its name, its description and its control. */
export const SettingRow = ({ anchor, children, className, help, mark, title = nameOf(anchor) }: SettingRowProps) => (
  <div
    className={cn('flex min-h-14 flex-wrap items-center gap-x-4 gap-y-2 px-3.5 py-2.5 first:rounded-t-xl last:rounded-b-xl', className)}
    data-slot="setting-row"
    {...(anchor !== undefined && settingAnchor(anchor))}
  >
    {mark}
    {/* In a narrow window, the control moves below the text. */}
    <div className="min-w-0 flex-1 basis-36">
      <div className="font-medium wrap-anywhere">{title}</div>
      {help && <div className="max-w-[27rem] text-xs text-pretty text-muted-foreground">{help}</div>}
    </div>
    {children}
  </div>
)

type SettingSwitchProps = Pick<SettingRowProps, 'anchor' | 'help'> & {
  title?: string
  isOn: boolean
  /** Set while a change is being saved. The switch shows the saved value and is disabled. */
  isPending?: boolean
  onChange: (isOn: boolean) => void
}

/** A setting that is on or off. The whole row is its switch's label. */
export const SettingSwitch = ({ anchor, help, isOn, isPending = false, onChange, title = nameOf(anchor) }: SettingSwitchProps) => (
  <label className="block first:rounded-t-xl last:rounded-b-xl" {...(anchor !== undefined && settingAnchor(anchor))}>
    <SettingRow help={help} title={title}>
      <Switch aria-label={title} checked={isOn} disabled={isPending} onCheckedChange={onChange} />
    </SettingRow>
  </label>
)
