import { create } from 'zustand'

/**
 * Set when somebody has made their vault in order to restore a backup: the settings' section on backups then opens the
 * import by itself, once.
 */
export const useImportWish = create(() => ({ isWanted: false }))
