import { atom } from 'jotai'
import type { ComposerSkill } from '../../composer/slash-menu/entries.ts'

/** The skills that the window's composers offer; none until they have been read. */
export const offeredSkillsAtom = atom<readonly ComposerSkill[]>([])
