export { SearchPageComponent } from '../search/search-page.component';
