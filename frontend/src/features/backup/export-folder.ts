import { readText, writeMark } from '@/ui/stored-marks'

const folderKey = (userId: string) => `exportFolder.${userId}`

/** Where the account's last exported backup went. */
export const exportFolder = (userId: string) => readText(folderKey(userId)) ?? undefined

export const noteExport = (userId: string, path: string) =>
  writeMark(folderKey(userId), path.slice(0, path.lastIndexOf('/')) || '/')
