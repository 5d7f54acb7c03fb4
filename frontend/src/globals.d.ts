/** The version of the program that this page was built for. */
declare const VELITH_VERSION: string
