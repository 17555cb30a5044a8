import { useContext, useLayoutEffect, useState, type RefObject } from 'react'
import { useDecodedEntrance } from '../../../kit/hooks/use-decoded-images.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { PageSwitchContext } from '../frame/page-switch.tsx'
import { flyPieces } from '../hero-morph.ts'
import { SETUP_PICTURES } from '../setup-pictures.ts'

/** The classes for the root element of a setup picture. Its animations are paused until all of its images have loaded. */
export function useSetupPictureEntrance(): string {
  const { className, isReady } = useDecodedEntrance(SETUP_PICTURES)
  return cn(className, !isReady && '**:[animation-play-state:paused]')
}

/**
 * If the previous page shares this picture, animates its pieces from there. Returns whether it does, because the picture must then skip its
 * own entrance.
 */
export function useHeroPieces(picture: RefObject<HTMLElement | null>): boolean {
  const pages = useContext(PageSwitchContext)
  const [isMorphing] = useState(pages?.sharesPicture ?? false)
  const heroes = pages?.heroes
  useLayoutEffect(() => {
    const root = picture.current
    if (!root || !heroes) return undefined
    const before = heroes.take(root)
    if (isMorphing && before?.isConnected) flyPieces(root, before)
    return () => heroes.giveUp(root)
  }, [heroes, isMorphing, picture])
  return isMorphing
}
