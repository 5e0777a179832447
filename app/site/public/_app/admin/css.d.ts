// The build gathers the sections' style sheets into `admin.css`.
declare module '*.css';
