import { create } from 'zustand'

/** Somebody has made their vault for a backup: the section of backups opens the import by itself, once. */
export const useImportWish = create(() => ({ isWanted: false }))
