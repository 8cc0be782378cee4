/** Extensions of files that run something when opened. One list serves every platform. */
export const LAUNCHABLE_EXTENSIONS: readonly string[] = [
  // macOS bundles and launchers
  ".app .command .tool .terminal .workflow .action .prefpane .saver .bundle .plugin .pkg .mpkg",
  // Scripts
  ".sh .bash .zsh .csh .ksh .fish .py .pl .rb .jar .pyw .pyz .pyzw .jnlp",
  // Windows programs and installers
  ".exe .com .bat .cmd .ps1 .vbs .vbe .js .jse .wsf .wsh .msi .msp .scr .pif .cpl .hta .reg",
  ".lnk .msc .application .appref-ms .appx .msix .settingcontent-ms .diagcab .search-ms",
  ".library-ms .scf .inf .chm .psc1 .searchconnector-ms .rdp .xll",
  // Themes, disk images and documents that run or fetch something
  ".theme .themepack .deskthemepack .appinstaller .msu .iso .img .vhd .vhdx .one .iqy .xlam",
  // Link shortcuts, which would hand any scheme to its handler
  ".url .webloc .inetloc .fileloc .desktop .website",
].flatMap((line) => line.split(" "));
