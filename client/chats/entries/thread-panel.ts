export { SidebarThreadsComponent } from '../sidebars/threads/sidebar-threads.component';
