/*
 * Builds the services that make pictures of files and connects them. The media programs come
 * first, since the probe needs them, and the storyboards need both. Thumbnails are built
 * separately, from the drawing services and the system's own pictures. Callers get two results:
 * previews, which join storyboards and thumbnails, and procedures, which join the probe and
 * storyboards.
 */
import os from 'node:os'
import path from 'node:path'
import { logger } from '../base/logger.ts'
import { runProgram } from '../base/run-program.ts'
import { appProgram } from '../shell/commands/app-programs.ts'
import { createMediaProbe } from './media/probe.ts'
import { createMediaProcedures } from './media/procedures.ts'
import { mediaPrograms } from './media/programs.ts'
import { createStoryboards } from './media/storyboards.ts'
import type { PictureServices } from './pictures/drawing/render-picture.ts'
import { thesePictures } from './pictures/pictures.ts'
import { createSystemPictures } from './pictures/system-pictures.ts'
import { createFileThumbnails } from './pictures/thumbnails.ts'
import { createFilePreviews } from './previews.ts'

/** The pictures that the app makes of files on this computer, kept in the app's own data. */
export function filePictures({ disk, drawing, userDataDir, viewRule }: PictureServices & { userDataDir: () => string }) {
  const media = { disk, run: runProgram, findProgram: appProgram, logger: logger.scope('files') }
  const programs = mediaPrograms(media)
  const probeMedia = createMediaProbe({ ...media, programs })
  const storyboards = createStoryboards({
    ...media,
    // A function, so the data folder is asked for at each call and not while the services are
    // being connected.
    dir: () => path.join(userDataDir(), 'storyboards'),
    pictures: thesePictures,
    probeMedia,
    programs,
  })
  const thumbnails = createFileThumbnails({
    disk,
    drawing,
    viewRule,
    dir: () => path.join(userDataDir(), 'thumbnails'),
    pictures: thesePictures,
    systemPicture: createSystemPictures(process.platform, runProgram),
    platform: process.platform,
    home: os.homedir(),
  })
  // Both results share one set of storyboards. In the previews, a thumbnail member would replace a
  // storyboard member of the same name.
  return {
    previews: createFilePreviews({ disk, ...storyboards, ...thumbnails }),
    procedures: createMediaProcedures({ probeMedia, ...storyboards }),
  }
}
