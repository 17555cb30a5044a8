/*
 * Gives every settings tab its icon; because of the `Record` over `SettingsTab`, a tab added
 * without one fails the type check.
 */
import {
  Activity,
  BookOpen,
  GraduationCap,
  HardDrive,
  Plug,
  ShieldCheck,
  SlidersHorizontal,
  User,
  Wrench,
  type LucideIcon,
} from 'lucide-react'
import type { SettingsTab } from '../../../common/settings/settings-tabs.ts'

export const TAB_ICONS: Record<SettingsTab, LucideIcon> = {
  General: SlidersHorizontal,
  Account: User,
  Providers: Plug,
  Memory: BookOpen,
  Permissions: ShieldCheck,
  Skills: GraduationCap,
  Storage: HardDrive,
  Activity,
  Developer: Wrench,
}
