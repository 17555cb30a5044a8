import { AppWindow } from 'lucide-react'
import { IconWithFallback } from '../../../common/files/open/open-target-icon.tsx'
import { isMacOS } from '../../../../shared/os-conventions.ts'
import type { MenuComponents } from '../../../kit/ui/menu-components.ts'
import { OpenWithCandidates } from './open-with-candidates.tsx'
import { useOpenInApp, type OutsideTarget } from './use-open-in-app.ts'

type OpenInAppMenuItemsProps = {
  /** Set for a file that the app can't show. The program that opens it then has its own item on every system. */
  defaultRow?: boolean
  menuComponents: MenuComponents
  target: OutsideTarget
}

/**
 * Menu items that open something in another program. Only macOS lists all programs. They are in a submenu there, because an item with a
 * program's name could make the whole menu too wide.
 */
export function OpenInAppMenuItems({ defaultRow = false, menuComponents, target }: OpenInAppMenuItemsProps) {
  if (!isMacOS() || 'url' in target) return <OpenInAppRow menuComponents={menuComponents} target={target} />
  return (
    <>
      {defaultRow && <OpenInAppRow menuComponents={menuComponents} target={target} />}
      <OpenInMenu hostPath={target.hostPath} menuComponents={menuComponents} others={defaultRow} />
    </>
  )
}

function OpenInAppRow({ menuComponents: { Item }, target }: Pick<OpenInAppMenuItemsProps, 'menuComponents' | 'target'>) {
  const { iconUrl, label, open } = useOpenInApp(target)
  return (
    <Item onClick={open}>
      <IconWithFallback className="size-4" fallback={<AppWindow size={16} />} src={iconUrl ?? undefined} />
      {label}
    </Item>
  )
}

type OpenInMenuProps = { hostPath: string; menuComponents: MenuComponents; others: boolean }

const OpenInMenu = ({ hostPath, menuComponents, others }: OpenInMenuProps) => (
  <menuComponents.Sub>
    <menuComponents.SubTrigger>
      <AppWindow size={16} />
      Open in
    </menuComponents.SubTrigger>
    <menuComponents.SubContent>
      <OpenWithCandidates files={[{ hostPath }]} menuComponents={menuComponents} others={others} />
    </menuComponents.SubContent>
  </menuComponents.Sub>
)
